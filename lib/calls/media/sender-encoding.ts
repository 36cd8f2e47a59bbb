/** How a sender sends. What is undefined holds no longer. */
type Encoding = {
  readonly [Name in 'active' | 'maxBitrate' | 'maxFramerate' | 'scaleResolutionDownBy']?:
    | RTCRtpEncodingParameters[Name]
    | undefined;
};

const changes = new WeakMap<RTCRtpSender, Promise<void>>();

/**
 * Tells a sender what is to be different. One change waits for the one before: until that is done, the engine still gives the old
 * parameters, and they would be set again. Rejects when the engine refuses, and then it sends as before.
 */
export function changeEncoding(sender: RTCRtpSender, wanted: Encoding): Promise<void> {
  const before = changes.get(sender) ?? Promise.resolve();
  const change = before.catch(() => {}).then(() => apply(sender, wanted));
  changes.set(sender, change);
  return change;
}

async function apply(sender: RTCRtpSender, wanted: Encoding): Promise<void> {
  const parameters = sender.getParameters();
  const [encoding] = parameters.encodings;
  const different = Object.entries(wanted).filter(([name, value]) => encoding?.[name as keyof Encoding] !== value);
  if (!encoding || different.length === 0) return;
  for (const [name, value] of different) {
    if (value === undefined) delete encoding[name as keyof Encoding];
    else Object.assign(encoding, { [name]: value });
  }
  await sender.setParameters(parameters);
}
