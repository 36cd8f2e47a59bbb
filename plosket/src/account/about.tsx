/** The version of the boards, which is told apart from that of the program around them. */
const VERSION = '1.1.0';
const LICENCES = `${import.meta.env.BASE_URL}licences.txt`;

export const About = () => (
  <section class="sheet-part" aria-labelledby="about-heading">
    <h3 id="about-heading">About Plosket</h3>
    <p>A shared board for you and the people you invite.</p>
    <p class="hint">
      Version {VERSION}, with Quendle {import.meta.env.VERSION}
    </p>
    <a href={LICENCES} target="_blank" rel="noopener noreferrer">
      Dependency licences
    </a>
  </section>
);
