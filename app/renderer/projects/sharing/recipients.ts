const SEPARATORS = /[,;\s]+/;

/** Splits typed or pasted text into email addresses. */
export const splitEmailList = (text: string): string[] => text.split(SEPARATORS).filter(Boolean);

export const isValidInviteEmail = (text: string): boolean =>
  /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

/**
 * Adds email addresses to a list, except those that the list already contains. Ignores the difference between upper and
 * lower case.
 */
export function addRecipients(existing: readonly string[], added: readonly string[]): string[] {
  const recipients = new Map(existing.map((email) => [email.toLowerCase(), email]));
  for (const email of added) {
    if (!recipients.has(email.toLowerCase())) recipients.set(email.toLowerCase(), email);
  }
  return [...recipients.values()];
}

/**
 * Splits the field's text at commas and similar separators. The last part is returned separately, because the user is
 * still typing it.
 */
export function splitRecipientInput(text: string): { complete: string[]; typed: string } {
  const pieces = text.split(SEPARATORS);
  return { typed: pieces.pop() ?? '', complete: pieces.filter(Boolean) };
}

export function joinRecipientList(emails: readonly string[]): string {
  if (emails.length > 2) return `${emails.length} recipients`;
  return emails.join(' and ');
}
