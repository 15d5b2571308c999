const ALLOWED_FIELDS = ['subject', 'body'];

/** Decodes percent-encoded characters. Leaves sequences that aren't valid UTF-8 as they are. */
const decode = (text: string) =>
  text.replace(/(?:%[\da-f]{2})+/gi, (written) => {
    try {
      return decodeURIComponent(written);
    } catch {
      return written;
    }
  });

const encode = (text: string) => encodeURIComponent(text).replaceAll('%40', '@');

/**
 * Returns a `mailto:` link with only the recipients, subject and body of the given one. Other fields could make a mail
 * program attach the user's files.
 */
export function sanitizeMailtoLink({ pathname, search }: URL): string {
  const addresses = decode(pathname).split(',').map(encode).join(',');
  // Splits the query manually, because `URLSearchParams` would turn plus signs into spaces.
  const fields = search
    .slice(1)
    .split('&')
    .flatMap((field) => {
      const [name = '', value = ''] = field.split(/=(.*)/s).map(decode);
      const allowedField = ALLOWED_FIELDS.find((allowed) => allowed === name.toLowerCase());
      return allowedField ? `${allowedField}=${encode(value)}` : [];
    });
  return `mailto:${addresses}${fields.length > 0 ? `?${fields.join('&')}` : ''}`;
}
