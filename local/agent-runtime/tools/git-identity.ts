import { resolve } from 'node:path';
import { findMissingIdentityParts, type IdentityPart } from '../../../base/node/git';

/** Agents look at the settings, too, and would write a name of their own where there is none. */
const NEEDS_IDENTITY =
  /\bgit\b[^\n;&|]*\b(?:am|cherry-pick|commit|config|merge|pull|rebase|revert|tag)\b/;
/** With a value: without one, the command only asks for the setting. */
const SETS_IDENTITY = /\bconfig\b[^\n;&|]*\buser\.(?:name|email)["']?[ \t]+(?!\d*[<>])[^\s;&|)]/;
const GOES_TO = /(?:\bcd|\bgit\s+-C)\s+(?:"([^"]+)"|'([^']+)'|([^\s;&|)]+))/g;

/**
 * What git lacks of its user wherever a command works. Settings in the environment outdo those in
 * files: they must not take the place of what another repository says, or the command itself.
 */
export async function findMissingGitIdentity(
  command: string,
  folder: string,
): Promise<IdentityPart[]> {
  if (!NEEDS_IDENTITY.test(command) || SETS_IDENTITY.test(command)) return [];
  const others = [...command.matchAll(GOES_TO)].map(([, ...spellings]) =>
    resolve(folder, spellings.find(Boolean) ?? ''),
  );
  const places = [...new Set([folder, ...others])];
  const [here = [], ...there] = await Promise.all(
    places.map((place) => findMissingIdentityParts(place)),
  );
  return here.filter((part) => there.every((missing) => missing.includes(part)));
}
