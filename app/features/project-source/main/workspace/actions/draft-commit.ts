import { splitAtNul } from '../../../../../../base/node/git';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type { AllowedRoot } from '../../files/allowed-roots';
import type { GuestView } from '../../publishing/guest-view';
import { draftPublicationCommit } from '../../publishing/publication-drafts';
import { runGitForAllowedProject } from '../diffs/allowed-git';
import { readGitDiff } from '../diffs/git-diffs';

interface CommitDraftRequest {
  branch: string | null;
  conversation_title: string | null;
  model_selection: ModelSelection | null;
  changed_files: string[];
  diff: string;
  /** Whose model pays, when it is not the user's own. */
  funding_conversation_id?: string;
}

export type GenerateCommitDraft = (request: CommitDraftRequest) => Promise<{ message: string }>;

/** What it takes to have a model describe changes. */
export interface CommitDrafts {
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  generateCommitDraft: GenerateCommitDraft;
}

/** Where no model can say more. */
export const PLAIN_MESSAGE = 'Update project';

const MAX_DRAFT_DIFF_CHARS = 190_000;

const EARLIER_COMMITS = 10;
const LONGEST_SUBJECTS = 2000;

/** Each project has its own way to call commits, which a hook may insist on. */
async function describeEarlierCommits(
  checkout: string,
  roots: readonly AllowedRoot[],
): Promise<string> {
  const log = ['log', '--no-merges', '--format=- %s', `--max-count=${EARLIER_COMMITS}`];
  // There may be none yet.
  const subjects = await runGitForAllowedProject(log, checkout, roots).catch(() => '');
  if (!subjects) return '';
  const listed = subjects.trim().slice(0, LONGEST_SUBJECTS);
  return `Write as this project does. Its last commits:\n${listed}\n\n`;
}

function truncateForDraft(diff: string): string {
  const rest = diff.length - MAX_DRAFT_DIFF_CHARS;
  if (rest <= 0) return diff;
  return `${diff.slice(0, MAX_DRAFT_DIFF_CHARS)}\n\n[truncated ${rest} characters]`;
}

/** Lets a model say in a few words what has changed in a checkout. */
export async function draftGitCommitMessageForProject(
  checkout: string,
  about: Omit<CommitDraftRequest, 'changed_files' | 'diff'>,
  { getAllowedProjectRoots, generateCommitDraft }: CommitDrafts,
  { stagedOnly = false, guest }: { stagedOnly?: boolean; guest?: GuestView } = {},
): Promise<string> {
  const roots = [...getAllowedProjectRoots()];
  const isHidden = guest?.hides;
  const nothing = { diff: '', untrackedPaths: [] };
  const [staged, unstaged] = await Promise.all([
    readGitDiff(checkout, 'staged', roots, { isHidden }).catch(() => nothing),
    stagedOnly
      ? nothing
      : readGitDiff(checkout, 'unstaged', roots, {
          wantedCharacters: MAX_DRAFT_DIFF_CHARS,
          withoutSubmoduleFiles: true,
          isHidden,
        }).catch(() => nothing),
  ]);
  const names = ['--no-renames', '--name-only', '--ignore-submodules=dirty', '-z'];
  const [stagedNames, unstagedNames] = await Promise.all([
    runGitForAllowedProject(['diff', '--cached', ...names], checkout, roots),
    stagedOnly ? '' : runGitForAllowedProject(['diff', ...names], checkout, roots),
  ]);
  const changed_files = [
    ...new Set([...splitAtNul(stagedNames + unstagedNames), ...unstaged.untrackedPaths]),
  ].filter((path) => !isHidden?.(path));
  // The names have to do for a diff that is too long to be read.
  const diff = [staged.diff, unstaged.diff].filter(Boolean).join('\n') || changed_files.join('\n');
  if (!diff.trim()) {
    // All that has changed is hidden from whoever commits.
    if (guest) return PLAIN_MESSAGE;
    throw new Error('Enter a commit message or make changes before committing.');
  }
  console.info('[git-draft]', {
    checkout,
    branch: about.branch,
    model: about.model_selection,
    files: changed_files.length,
    characters: diff.length,
  });
  return draftPublicationCommit(
    { ...about, changed_files, diff: truncateForDraft(diff) },
    generateCommitDraft,
    await describeEarlierCommits(checkout, roots),
  );
}
