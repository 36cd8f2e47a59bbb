type ButtonWordsProps = { readonly shown: string; readonly spoken: string };

/** The words on a button. Whoever hears them does not see what they stand beside. */
export const ButtonWords = ({ shown, spoken }: ButtonWordsProps) => (
  <>
    <span aria-hidden="true">{shown}</span>
    <span class="for-ears">{spoken}</span>
  </>
);
