/** Import it in a test that measures what stands on the page, which has no styles otherwise. */
import '../web/styles/tokens.css';
import '../web/styles/base.css';
import '../web/styles/components.css';
import '../web/styles/conversation.css';
import '../web/styles/message.css';
import '../web/styles/files.css';
import '../web/styles/thread.css';

// before it knows the text size, a page shows nothing
document.documentElement.dataset.textSize = 'standard';
