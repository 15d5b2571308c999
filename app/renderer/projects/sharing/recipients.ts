const SEPARATORS = /[,;\s]+/;

/** The addresses that somebody typed or pasted. */
export const splitEmailList = (text: string): string[] => text.split(SEPARATORS).filter(Boolean);

export const isValidInviteEmail = (text: string): boolean =>
  /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/** Adds each address once, however it is written. */
export function addRecipients(known: readonly string[], added: readonly string[]): string[] {
  const recipients = new Map(known.map((email) => [email.toLowerCase(), email]));
  for (const email of added) {
    if (!recipients.has(email.toLowerCase())) recipients.set(email.toLowerCase(), email);
  }
  return [...recipients.values()];
}

/** What is complete becomes recipients; the piece after the last separator is still being typed. */
export function takeTypedRecipients(text: string): { complete: string[]; typed: string } {
  const pieces = text.split(SEPARATORS);
  return { typed: pieces.pop() ?? '', complete: pieces.filter(Boolean) };
}

export function joinRecipientList(emails: readonly string[]): string {
  if (emails.length > 2) return `${emails.length} recipients`;
  return emails.join(' and ');
}
