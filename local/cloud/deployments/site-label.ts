import { createSlug } from '../../../base/common/slug';

const MAX_LENGTH = 40;

/** Converts a project's name to the first part of its app's host name. */
export const createAppSubdomain = (projectName: string): string =>
  createSlug(projectName, MAX_LENGTH) || 'app';

/**
 * Returns the label in the host name of a published app, such as “shop” in “shop.localhost”. Returns null if a request
 * is for the service itself.
 */
export function getAppSubdomain(host = '', servicePort: number): string | null {
  const [, label, given] = /^([a-z0-9-]+)\.localhost:(\d+)$/i.exec(host) ?? [];
  return label && given === String(servicePort) ? label.toLowerCase() : null;
}
