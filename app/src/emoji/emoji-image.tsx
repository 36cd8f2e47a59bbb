import { Component } from 'preact';

type ImageProps = {
  /** One address, or several with their widths. */
  readonly webp: string;
  readonly png: string;
  /** Which of several is wanted. */
  readonly sizes?: string;
};

/** The WebP, or the PNG where that cannot be had, or nothing: then what lies underneath stays in sight. */
export class EmojiImage extends Component<ImageProps, { readonly failures: number }> {
  override state = { failures: 0 };

  override render({ webp, png, sizes }: ImageProps, { failures }: { readonly failures: number }) {
    if (failures > 1) return null;
    return (
      <img
        alt=""
        width={32}
        height={32}
        loading="lazy"
        decoding="async"
        referrerpolicy="no-referrer"
        sizes={sizes}
        srcset={failures ? undefined : webp}
        src={png}
        onLoad={({ currentTarget }) => currentTarget.classList.add('loaded')}
        onError={() => this.setState({ failures: failures + 1 })}
      />
    );
  }
}
