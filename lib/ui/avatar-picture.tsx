/** Where the picture lies; or what gives the image its source, where that takes more. */
type Source = { readonly src: string } | { readonly fill: (image: HTMLImageElement | null) => void };

/** Covers the initial of a round once the picture is there. */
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
