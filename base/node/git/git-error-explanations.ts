import { join } from 'node:path';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import { explainLockError } from './lock-holder';

/**
 * Returns whether a message is an explanation from `KNOWN_ERRORS` that must always be shown to the user. Other
 * explanations may be replaced by a general message.
 */
export const mustShowGitErrorToUser = (message: string): boolean =>
  /^Git (?:needs|refuses|can't change)|^Git's index is damaged/.test(message);

/** The script `scripts/git.sh` prints a message that begins with this text if git isn't installed. */
export const GIT_IS_MISSING = 'Git is not installed';

/** Errors that are caused by the computer or by git's settings, with explanations of what the user can do. */
const KNOWN_ERRORS: [
  pattern: RegExp,
  explain: (found: string, checkout: string) => string | Promise<string>,
][] = [
  [
    // Matches output that reports a missing program. Only the first such message from a shell or git counts, because a
    // hook may print thousands.
    /^(?=([\s\S]*?: (?:cannot run )?([^:\n]+): (?:(?:command )?not found|No such file or directory)\n))\1[\s\S]*(?:remote end hung up|filter '.+' failed)/,
    (program) =>
      `Git needs “${program}” for some files of this project, but can't find this program. Install it, then try again.`,
  ],
  [
    /failed to sign the data|signingkey .*needs to be configured|Couldn't load public key/,
    () =>
      'Git could not sign the commit. Commit in a terminal to see why, or set commit.gpgSign to false to commit without a signature.',
  ],
  [
    /fatal: (?:CR)?LF would be replaced by (?:CR)?LF in (.+)/,
    (file) =>
      `Git refuses to add ${file}, because its line endings would change. Ask the agent to convert the line endings, or run git config core.safecrlf warn to allow the change.`,
  ],
  [
    /detected dubious ownership in repository at '(.+)'/,
    (folder) =>
      `Git refuses to work in ${folder} because it belongs to another user of this computer. If you trust this folder, run git config --global --add safe.directory "${folder}".`,
  ],
  [
    /index file smaller than expected|unknown index entry format|index file corrupt/,
    (_, checkout) =>
      `Git's index is damaged in ${checkout}. To repair it, delete ${join(findGitFolder(checkout) ?? checkout, 'index')} and run git reset in this folder. Your files don't change.`,
  ],
  [
    /^(?:fatal|error): (?:insufficient permission for adding|.*(?:Unable to create '|could not lock config file ).*: (?:Permission denied|Read-only file system))/m,
    async (_, checkout) =>
      `Git can't change the folder ${await resolveCommonGitFolder(findGitFolder(checkout) ?? checkout)}. Make sure that you own it and that it isn't read-only, then try again.`,
  ],
  [
    /unexpected capabilities\^\{\}|mismatched algorithms|not support this repository's hash/,
    () =>
      'This project uses SHA-256 for its commits, but the remote repository uses SHA-1. Git can’t push or fetch between them.',
  ],
];

/**
 * Replaces an error message of git with an explanation if the message wouldn't help the user. Returns other messages
 * unchanged.
 */
export async function explainGitError(message: string, checkout: string): Promise<string> {
  for (const [pattern, explain] of KNOWN_ERRORS) {
    const match = pattern.exec(message);
    if (match) return explain(match.at(-1) ?? '', checkout);
  }
  return explainLockError(message, checkout);
}
