/** Removes the brackets around an IPv6 address. They are used only in URLs. */
export const removeIpv6Brackets = (host: string): string => host.replace(/^\[|\]$/g, '');
