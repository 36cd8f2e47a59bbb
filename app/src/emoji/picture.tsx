import { Component } from 'preact';

/** A drawing in both its forms. */
export type PictureFiles = {
  /** One address, or several with their widths. */
  readonly webp: string;
  readonly png: string;
};

type PictureProps = PictureFiles & {
  /** Which of several is wanted. */
  readonly sizes?: string;
  /** In pixels, as wide as high. */
  readonly size?: number;
  /** Stands in its place where it cannot be had. */
  readonly alt?: string;
  /** For people who want no motion. */
  readonly still?: PictureFiles;
};

/** The WebP, or the older form where that cannot be had, or neither: then what lies underneath stays in sight. */
export class Picture extends Component<PictureProps, { readonly failures: number }> {
  override state = { failures: 0 };

  override render({ webp, png, sizes, size = 32, alt = '', still }: PictureProps, { failures }: { failures: number }) {
    if (failures > 1) return alt || null;
    const image = (
      <img
        alt={alt}
        width={size}
        height={size}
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
    if (!still) return image;
    return (
      <picture>
        <source media="(prefers-reduced-motion: reduce)" srcset={failures ? still.png : still.webp} />
        {image}
      </picture>
    );
  }
}
