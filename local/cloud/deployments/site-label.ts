const LONGEST = 40;

/** A project's name as a part of an address. */
export function labelFrom(name: string): string {
  const plain = name.normalize('NFKD').toLowerCase().replace(/\p{M}/gu, '');
  const label = plain.replace(/[^a-z0-9]+/g, '-').slice(0, LONGEST);
  return label.replace(/^-+|-+$/g, '') || 'app';
}

/** The site for which a request is meant, or null when it is for the service itself. */
export function labelOfHost(host = '', port: number): string | null {
  const [, label, given] = /^([a-z0-9-]+)\.localhost:(\d+)$/i.exec(host) ?? [];
  return label && given === String(port) ? label.toLowerCase() : null;
}
