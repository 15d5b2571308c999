/**
 * Checks whether a URL matches a pattern such as "https://api.example.com/*", where "*" stands for any text.
 */
export function matchesUrlPattern(pattern: string, url: string): boolean {
  const parts = pattern.split('*');
  const first = parts[0] ?? '';
  if (parts.length === 1) return url === pattern;
  if (!url.startsWith(first)) return false;
  let position = first.length;
  for (const part of parts.slice(1, -1)) {
    const partIndex = url.indexOf(part, position);
    if (partIndex === -1) return false;
    position = partIndex + part.length;
  }
  const last = parts.at(-1) ?? '';
  return url.length - last.length >= position && url.endsWith(last);
}
