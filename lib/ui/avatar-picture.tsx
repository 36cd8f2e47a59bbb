/** The address of the picture, or a function that sets the image's source. */
type Source = { readonly src: string } | { readonly fill: (image: HTMLImageElement | null) => void };

/** Covers the initial in a round avatar once the picture has loaded. */
export const AvatarPicture = (source: Source) => (
  <img
    class="avatar-picture"
    {...('fill' in source ? { ref: source.fill } : { src: source.src })}
    alt=""
    loading="lazy"
    referrerpolicy="no-referrer"
    onLoad={({ currentTarget }) => currentTarget.classList.add('loaded')}
  />
);
