/** The drawing of places in which nothing is yet. */
export const Sprig = () => (
  <svg class="sprig" viewBox="0 0 48 64" aria-hidden="true">
    <path d="M24 62V14" />
    <path d="M24 14c-4-4-4-9 0-13c4 4 4 9 0 13z" />
    <path d="M24 27c-3-6-8-8-14-7c2 6 7 9 14 7zM24 27c3-6 8-8 14-7c-2 6-7 9-14 7z" />
    <path d="M24 41c-4-7-10-10-18-8c3 7 9 10 18 8zM24 41c4-7 10-10 18-8c-3 7-9 10-18 8z" />
    <path d="M24 55c-4-7-11-10-20-8c3 7 10 11 20 8zM24 55c4-7 11-10 20-8c-3 7-10 11-20 8z" />
  </svg>
);
