import { createSlug } from '../../../base/common/slug';

const LONGEST = 40;

/** A project's name as a part of an address. */
export const createAppLabel = (name: string): string => createSlug(name, LONGEST) || 'app';

/** The site for which a request is meant, or null when it is for the service itself. */
export function parseAppLabel(host = '', port: number): string | null {
  const [, label, given] = /^([a-z0-9-]+)\.localhost:(\d+)$/i.exec(host) ?? [];
  return label && given === String(port) ? label.toLowerCase() : null;
}
