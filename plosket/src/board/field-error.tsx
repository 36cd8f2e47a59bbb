/** What is wrong with a field, below it. The field names it in `aria-describedby`. */
export const FieldError = ({ id, text }: { readonly id: string; readonly text: string }) => (
  <p id={id} class="error" role="alert" hidden={text === ''}>
    {text}
  </p>
);
