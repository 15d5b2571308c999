import { resolve } from 'node:path';
import { findMissingGitIdentityFields, type IdentityPart } from '../../../base/node/git';

/**
 * Matches commands that may need the author's name and email address. They include `git config`, because an agent that
 * finds no name there would set an invented one.
 */
const NEEDS_IDENTITY =
  /\bgit\b[^\n;&|]*\b(?:am|cherry-pick|commit|config|merge|pull|rebase|revert|tag)\b/;
const SETS_IDENTITY = /\bconfig\b[^\n;&|]*\buser\.(?:name|email)["']?[ \t]+(?!\d*[<>])[^\s;&|)]/;
const FOLDER_CHANGES =
  /(?:\bcd|\bgit\s+-C)\s+(?:"(?<doubleQuoted>[^"]+)"|'(?<singleQuoted>[^']+)'|(?<unquoted>[^\s;&|)]+))/g;

/**
 * Returns the parts of the author's identity (name, email address) that aren't in the git settings of any folder in
 * which the command may run git. For example, the command may change the folder with `cd`. Only these parts may be set
 * as environment variables, because such variables override the git settings.
 */
export async function findMissingGitIdentityParts(
  command: string,
  folder: string,
): Promise<IdentityPart[]> {
  if (!NEEDS_IDENTITY.test(command) || SETS_IDENTITY.test(command)) return [];
  const folders = new Set([folder]);
  for (const { groups = {} } of command.matchAll(FOLDER_CHANGES)) {
    const newFolder = groups.doubleQuoted ?? groups.singleQuoted ?? groups.unquoted ?? '';
    folders.add(resolve(folder, newFolder));
  }
  const [missingInFolder = [], ...missingInOthers] = await Promise.all(
    [...folders].map((path) => findMissingGitIdentityFields(path)),
  );
  return missingInFolder.filter((part) => missingInOthers.every((parts) => parts.includes(part)));
}
