const MAX_LENGTH = 300;

/** Matches messages that are too technical for users. */
const TECHNICAL: readonly RegExp[] = [
  /[\r\n]/,
  /validation errors? for/i,
  /extra inputs are not permitted/i,
  /errors\.pydantic\.dev/i,
  /input_(?:value|type)=/i,
  /traceback \(most recent call last\)/i,
  /\bat\s+\S+\s+\([^)]*:\d+(?::\d+)?\)/i,
  /^[a-z]{2,10}:\s/i,
  /invoking remote method/i,
  /\bipc(?:main|renderer)\b/i,
  /(?:^|[\s'"(])(?:[a-z]:[\\/]|\/)[^\s/\\]+[\\/][^\s/\\]+/i,
];

/** Returns the message if it can be shown to users, or the fallback text if it is empty, too long or technical. */
export function sanitizeErrorMessage(
  message: string | null | undefined,
  fallback = 'Something went wrong. Please try again.',
): string | null {
  if (message === null || message === undefined) return null;
  const text = message.trim();
  const isReadable =
    text !== '' && text.length <= MAX_LENGTH && !TECHNICAL.some((pattern) => pattern.test(text));
  return isReadable ? text : fallback;
}
