/** Details of a mark on a message. They show while the pointer or the focus is on the mark or on them. */
export function markDetails() {
  let details: HTMLElement | null = null;
  const show = ({ currentTarget }: { readonly currentTarget: HTMLElement }) =>
    details?.showPopover({ source: currentTarget });
  const hide = () => details?.hidePopover();
  return {
    /** For the element around both: whoever moves the pointer onto the details has not left the mark. */
    around: { onPointerEnter: show, onPointerLeave: hide, onFocusIn: show, onFocusOut: hide },
    details: {
      popover: 'hint',
      role: 'tooltip',
      ref: (element: HTMLElement | null) => {
        details = element;
      },
    },
  } as const;
}
