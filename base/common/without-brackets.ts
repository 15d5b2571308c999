/** Only URLs write IPv6 addresses in brackets. */
export const withoutBrackets = (host: string): string => host.replace(/^\[|\]$/g, '');
