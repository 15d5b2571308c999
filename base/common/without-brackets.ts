/** Removes the brackets around an IPv6 address. They are used only in URLs. */
export const withoutBrackets = (host: string): string => host.replace(/^\[|\]$/g, '');
