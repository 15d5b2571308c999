const TAKEN_ALONG = ['subject', 'body'];

/** A percent sign that begins no character stands for itself. */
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
 * A link to write a mail, with whom it goes to, its subject and its text. Anything else in it could
 * make a mail program attach the user's files.
 */
export function mailAddress({ pathname, search }: URL): string {
  const addresses = decode(pathname).split(',').map(encode).join(',');
  // Not as a form's fields: a plus stands for itself.
  const fields = search
    .slice(1)
    .split('&')
    .flatMap((field) => {
      const [name = '', value = ''] = field.split(/=(.*)/s).map(decode);
      const known = TAKEN_ALONG.find((taken) => taken === name.toLowerCase());
      return known ? `${known}=${encode(value)}` : [];
    });
  return `mailto:${addresses}${fields.length > 0 ? `?${fields.join('&')}` : ''}`;
}
