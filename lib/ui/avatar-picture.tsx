/** Covers the initial of a round once the picture is there. */
export const AvatarPicture = ({ src }: { readonly src: string }) => (
  <img
    class="avatar-picture"
    src={src}
    alt=""
    loading="lazy"
    referrerpolicy="no-referrer"
    onLoad={({ currentTarget }) => currentTarget.classList.add('loaded')}
  />
);
