import { join } from 'node:path';
import { commonFolderOf, gitFolderOf } from './git-folder';
import { nameLockHolder } from './lock-holder';

/** How explanations begin that the user needs wherever git's answer is shown. */
const BEGINS = {
  lacks: 'Git needs',
  refuses: 'Git refuses',
  isDamaged: "Git's index is damaged",
  isKeptOut: "Git can't change",
};

export const isExplained = (words: string): boolean =>
  Object.values(BEGINS).some((beginning) => words.startsWith(beginning));

/** So begins what the start script of git says where there is none. */
export const GIT_IS_MISSING = 'Git is not installed';

/** For what is wrong with the computer or with git's settings: what its user has to know, and to do. */
const KNOWN: [
  refusal: RegExp,
  explain: (found: string, checkout: string) => string | Promise<string>,
][] = [
  [
    // The first words are those of a shell, or git's where the filter has no parameters.
    // Only the first of them is looked at: a hook may print thousands.
    /^(?=([\s\S]*?: (?:cannot run )?([^:\n]+): (?:(?:command )?not found|No such file or directory)\n))\1[\s\S]*(?:remote end hung up|filter '.+' failed)/,
    (program) =>
      `${BEGINS.lacks} “${program}” for some files of this project, but can't find it. Install it, then try again.`,
  ],
  [
    /failed to sign the data|signingkey .*needs to be configured|Couldn't load public key/,
    () =>
      'Git could not sign the commit, as its settings demand. Commit in a terminal to see why, or set commit.gpgSign to false.',
  ],
  [
    /fatal: (?:CR)?LF would be replaced by (?:CR)?LF in (.+)/,
    (file) =>
      `${BEGINS.refuses} ${file} for its line ends, as its settings demand. Ask the agent to change them, or run git config core.safecrlf warn.`,
  ],
  [
    /detected dubious ownership in repository at '(.+)'/,
    (folder) =>
      `${BEGINS.refuses} to work in ${folder}, as it belongs to another user of this computer. If you trust what it has, run git config --global --add safe.directory "${folder}".`,
  ],
  [
    /index file smaller than expected|unknown index entry format|index file corrupt/,
    (_, checkout) =>
      `${BEGINS.isDamaged} in ${checkout}. Delete ${join(gitFolderOf(checkout) ?? checkout, 'index')} and run git reset there: your files stay as they are.`,
  ],
  [
    /^(?:fatal|error): (?:insufficient permission for adding|.*(?:Unable to create '|could not lock config file ).*: (?:Permission denied|Read-only file system))/m,
    async (_, checkout) =>
      `${BEGINS.isKeptOut} the folder ${await commonFolderOf(gitFolderOf(checkout) ?? checkout)}. Make sure that it is yours and not read-only, then try again.`,
  ],
  [
    /unexpected capabilities\^\{\}|mismatched algorithms|not support this repository's hash/,
    () =>
      'This project names its commits by SHA-256, and the repository that it is sent to by SHA-1. Git can bring no commit from one to the other.',
  ],
];

/** Where git's own words help nobody, others take their place. */
export async function explainRefusal(words: string, checkout: string): Promise<string> {
  for (const [refusal, explain] of KNOWN) {
    const found = refusal.exec(words);
    if (found) return explain(found.at(-1) ?? '', checkout);
  }
  return nameLockHolder(words, checkout);
}
