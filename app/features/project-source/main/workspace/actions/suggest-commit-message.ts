import { splitAtNul } from '../../../../../../base/node/git';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type { AllowedRoot } from '../../files/allowed-roots';
import type { CollaboratorAccess } from '../../publishing/collaborator-access';
import { draftPublicationCommit } from '../../publishing/publication-drafts';
import { runGitForAllowedProject } from '../diffs/allowed-git';
import { readGitDiff } from '../diffs/git-diffs';

interface CommitDraftRequest {
  branch: string | null;
  conversation_title: string | null;
  model_selection: ModelSelection | null;
  changed_files: string[];
  diff: string;
  /** The ID of the conversation whose owner pays for the model. If absent, the signed-in user pays. */
  funding_conversation_id?: string;
}

export type GenerateCommitDraft = (request: CommitDraftRequest) => Promise<{ message: string }>;

/** The services that are needed to have a model draft a commit message. */
export interface CommitDrafts {
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  generateCommitDraft: GenerateCommitDraft;
}

/** The commit message that is used if no model drafts one. */
export const PLAIN_MESSAGE = 'Update project';

const MAX_DRAFT_DIFF_CHARS = 190_000;

const EARLIER_COMMITS = 10;
const MAX_SUBJECTS_LENGTH = 2000;

/** Lists the latest commit messages as examples for the model, because a hook may require their format. */
async function describeEarlierCommits(
  checkout: string,
  roots: readonly AllowedRoot[],
): Promise<string> {
  const log = ['log', '--no-merges', '--format=- %s', `--max-count=${EARLIER_COMMITS}`];
  // Ignores an error, because the repository may have no commits yet.
  const subjects = await runGitForAllowedProject(log, checkout, roots).catch(() => '');
  if (!subjects) return '';
  const examples = subjects.trim().slice(0, MAX_SUBJECTS_LENGTH);
  return `Follow the style of this project's latest commits:\n${examples}\n\n`;
}

function truncateForDraft(diff: string): string {
  const excess = diff.length - MAX_DRAFT_DIFF_CHARS;
  if (excess <= 0) return diff;
  return `${diff.slice(0, MAX_DRAFT_DIFF_CHARS)}\n\n[truncated ${excess} characters]`;
}

/** Suggests a commit message for the changes in a checkout. A model writes it. */
export async function draftGitCommitMessageForProject(
  checkout: string,
  about: Omit<CommitDraftRequest, 'changed_files' | 'diff'>,
  { getAllowedProjectRoots, generateCommitDraft }: CommitDrafts,
  { stagedOnly = false, guest }: { stagedOnly?: boolean; guest?: CollaboratorAccess } = {},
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
  // If the diff is too long to read, the model only gets the file names.
  const diff = [staged.diff, unstaged.diff].filter(Boolean).join('\n') || changed_files.join('\n');
  if (!diff.trim()) {
    // All changes are in files that the collaborator may not see, so the message must not describe them.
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
