const TAKEN_ALONG = ['subject', 'body'];

const encode = (text: string) => encodeURIComponent(text).replaceAll('%40', '@');

/**
 * A link to write a mail, with whom it goes to, its subject and its text. Anything else in it could
 * make a mail program attach the user's files.
 */
export function mailAddress({ pathname, search }: URL): string {
  const addresses = decodeURIComponent(pathname).split(',').map(encode).join(',');
  // Not as a form's fields: a plus stands for itself.
  const fields = search
    .slice(1)
    .split('&')
    .flatMap((field) => {
      const [name = '', value = ''] = field.split(/=(.*)/s).map(decodeURIComponent);
      const known = TAKEN_ALONG.find((taken) => taken === name.toLowerCase());
      return known ? `${known}=${encode(value)}` : [];
    });
  return `mailto:${addresses}${fields.length > 0 ? `?${fields.join('&')}` : ''}`;
}
