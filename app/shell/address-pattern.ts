/** Whether an address fits a pattern such as "https://api.example.com/*"; "*" stands for anything. */
export function matchesAddress(pattern: string, address: string): boolean {
  const parts = pattern.split('*');
  const first = parts[0] ?? '';
  if (parts.length === 1) return address === pattern;
  if (!address.startsWith(first)) return false;
  let at = first.length;
  for (const part of parts.slice(1, -1)) {
    const found = address.indexOf(part, at);
    if (found === -1) return false;
    at = found + part.length;
  }
  const last = parts.at(-1) ?? '';
  return address.length - last.length >= at && address.endsWith(last);
}
