import { splitList } from '../../../../../../base/node/git';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type { AllowedRoot } from '../../files/allowed-roots';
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

const MAX_DRAFT_DIFF_CHARS = 190_000;

function truncateForDraft(diff: string): string {
  const rest = diff.length - MAX_DRAFT_DIFF_CHARS;
  if (rest <= 0) return diff;
  return `${diff.slice(0, MAX_DRAFT_DIFF_CHARS)}\n\n[truncated ${rest} characters]`;
}

/** Lets a model say in a few words what has changed in a checkout. */
export async function draftGitCommitMessageForProject(
  checkout: string,
  about: Omit<CommitDraftRequest, 'changed_files' | 'diff'>,
  {
    getAllowedProjectRoots,
    generateCommitDraft,
  }: {
    getAllowedProjectRoots: () => Iterable<AllowedRoot>;
    generateCommitDraft: GenerateCommitDraft;
  },
  { stagedOnly = false } = {},
): Promise<string> {
  const roots = [...getAllowedProjectRoots()];
  const nothing = { diff: '', untrackedPaths: [] };
  const [staged, unstaged] = await Promise.all([
    readGitDiff(checkout, 'staged', roots).catch(() => nothing),
    stagedOnly
      ? nothing
      : readGitDiff(checkout, 'unstaged', roots, {
          wantedCharacters: MAX_DRAFT_DIFF_CHARS,
        }).catch(() => nothing),
  ]);
  const names = ['--no-renames', '--name-only', '-z'];
  const [stagedNames, unstagedNames] = await Promise.all([
    runGitForAllowedProject(['diff', '--cached', ...names], checkout, roots),
    stagedOnly ? '' : runGitForAllowedProject(['diff', ...names], checkout, roots),
  ]);
  const changed_files = [
    ...new Set([...splitList(stagedNames + unstagedNames), ...unstaged.untrackedPaths]),
  ];
  // The names have to do for a diff that is too long to be read.
  const diff = [staged.diff, unstaged.diff].filter(Boolean).join('\n') || changed_files.join('\n');
  if (!diff.trim()) throw new Error('Enter a commit message or make changes before committing.');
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
  );
}
