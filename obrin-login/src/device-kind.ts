/** What is read of the browser's own description. */
export type DeviceDescription = {
  readonly userAgent: string;
  /** Not in every browser, and so unknown to the standard types. */
  readonly userAgentData?: { readonly mobile?: boolean };
};

const PHONE = /android.*mobile|iphone|ipod|iemobile|blackberry|bb10|opera mini|windows phone|webos/i;

export const isAndroid = ({ userAgent }: DeviceDescription): boolean => /android/i.test(userAgent);

/** Whether the browser runs on a phone. Tablets are none. */
export const isMobileDevice = ({ userAgent, userAgentData }: DeviceDescription): boolean =>
  userAgentData?.mobile ?? PHONE.test(userAgent);
