import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { IGNORE_CHANGE_WARNING } from '../../../../../base/common/collaborator-permissions';
import { RULES_FILE } from '../../../../../base/common/rules-file';
import {
  getCheckoutRoot,
  isCollaboratorWorktree,
  runGitListCommand,
} from '../../../../../base/node/git';
import type { GitRevertMode } from '../../contract/diffs';
import type { AllowedRoot } from '../files/allowed-roots';
import { checkedOutBranch, validateBranchName } from '../workspace/branch-names';
import { PLAIN_DIFF } from '../workspace/diffs/committed-range';
import { readGitDiffFile } from '../workspace/diffs/git-diffs';
import { run } from '../workspace/run';
import { resolveBranchStartPoint } from '../workspace/worktrees/branches';
import type { Brought } from './brought-by-guest';
import { revertMode } from './git-operations';
import { commitOf } from './guest-deed';
import { filePathOf, invalidArgument, trimmedText } from './host-operation';

/** The question that the host gets before an operation of a collaborator. */
export interface GuestQuestion {
  conversationId: string;
  guestId: string;
  operationName: string;
  projectPath: string;
  /** For example “Push the branch”. */
  description: string;
  /** What the operation refers to, such as a branch. The name may have been chosen by the collaborator. */
  target: string;
  /** Additional information for the host's decision. */
  reason: string;
  /** The changes that the operation would make, as a diff. */
  patch: string;
}

/**
 * Asks the host, and returns whether he has allowed the operation. When the signal is aborted, the question is
 * withdrawn.
 */
export type AskHost = (question: GuestQuestion, signal: AbortSignal) => Promise<boolean>;

type Description = Pick<GuestQuestion, 'description'> &
  Partial<Pick<GuestQuestion, 'target' | 'reason' | 'patch'>>;

/**
 * Returns the name of the branch and its commit. If the commit changes before the host answers, the description changes
 * as well.
 */
async function describeCurrentBranch(root: string): Promise<string> {
  const [branch, commit] = await Promise.all([
    checkedOutBranch(root),
    run('git', ['rev-parse', '--short', 'HEAD'], root),
  ]);
  return `${branch ?? 'HEAD'} at ${commit}`;
}

/** Returns the diff in the opposite direction, as a revert would change the lines. Empty if no lines change. */
function reverseDiff(path: string, diff: string): string {
  const start = diff.search(/^@@ /m);
  if (start < 0) return '';
  const hunks = diff
    .slice(start)
    .replace(/^@@ -(\S+) \+(\S+) @@/gm, '@@ -$2 +$1 @@')
    .replace(/^[+-]/gm, (sign) => (sign === '+' ? '-' : '+'))
    .replace(/\n?$/, '\n')
    // Puts removed lines before added ones.
    .replace(/((?:^\+.*\n(?:^\\.*\n)?)+)((?:^-.*\n(?:^\\.*\n)?)+)/gm, '$2$1');
  return `--- ${path}\n+++ ${path}\n${hunks}`;
}

const REVERTS: Record<GitRevertMode, string> = {
  unstaged: 'Discard the changes to',
  staged: 'Unstage',
  untracked: 'Delete',
};

/** Matches `.gitignore` files in all folders. Ignores case, because some file systems do. */
const IGNORE_FILES = ':(icase,glob)**/.gitignore';
const IS_IGNORE_FILE = /(?:^|\/)\.gitignore$/i;

/**
 * Returns whether a revert would change `.gitignore` files, and so show hidden files to a collaborator. The path may be
 * a folder.
 */
async function canRevealIgnoredFiles(
  root: string,
  path: string,
  mode: GitRevertMode,
): Promise<boolean> {
  if (mode === 'staged' || (await isCollaboratorWorktree(root))) return false;
  const list =
    mode === 'untracked'
      ? ['ls-files', '--others', '--exclude-standard', '-z']
      : ['diff', '--name-only', '--no-renames', '-z', 'HEAD'];
  const names = await runGitListCommand(
    ['--literal-pathspecs', ...list, '--', path],
    getCheckoutRoot(root),
  );
  return names.some((name) => IS_IGNORE_FILE.test(name));
}

async function describeRevert(
  { payload = {} }: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
): Promise<Description> {
  const path = filePathOf(payload);
  const mode = revertMode(payload);
  const { diff } = await readGitDiffFile(
    root,
    path,
    mode === 'staged' ? 'staged' : 'unstaged',
    roots,
  );
  return {
    description: REVERTS[mode],
    target: path,
    patch: reverseDiff(path, diff),
    ...((await canRevealIgnoredFiles(root, path, mode)) && { reason: IGNORE_CHANGE_WARNING }),
  };
}

/** The changes that commits by others make in a folder on this computer. */
type Change = Omit<Brought, 'commit'>;

/** Returns the diff of the files that match a pattern, or an empty text if they don't change. */
async function getDiffOf(files: string, { folder, before, after }: Change): Promise<string> {
  const flags = [...PLAIN_DIFF, '--no-textconv', '--no-renames'];
  const diff = await run('git', ['diff', ...flags, before, after, '--', files], folder);
  return diff.replace(/^diff --git [\s\S]*?(?=^--- )/gm, '');
}

/**
 * Describes changes to the instructions that the host's agents follow, and to the ignore rules that hide files from
 * collaborators.
 */
async function describeSideEffects(change: Change): Promise<Partial<Description>> {
  const rules = await getDiffOf(RULES_FILE, change);
  const isForGuest = await isCollaboratorWorktree(change.folder);
  const ignored = isForGuest ? '' : await getDiffOf(IGNORE_FILES, change);
  const reasons = [
    rules && `This changes what agents follow in your own prompts, too (${RULES_FILE}).`,
    ignored && IGNORE_CHANGE_WARNING,
  ];
  const patch = [rules, ignored].filter(Boolean).join('\n');
  return patch ? { reason: reasons.filter(Boolean).join(' '), patch } : {};
}

/**
 * Returns the commit at which a branch starts. Fails if there is no such branch, so that the host isn't asked about it.
 */
async function findBranch(root: string, branch: string): Promise<string> {
  try {
    const start = await resolveBranchStartPoint(root, await validateBranchName(root, branch));
    await run('git', ['rev-parse', '--verify', '--quiet', `${start}^{commit}`], root);
    return start;
  } catch {
    throw invalidArgument('There is no such branch.');
  }
}

async function describeSwitch(
  { payload = {} }: HostActionRequest,
  root: string,
): Promise<Description> {
  const [branch, newBranch, base] = ['branch', 'newBranch', 'baseBranch'].map((key) =>
    trimmedText(payload, key),
  );
  if (!newBranch && !branch) throw invalidArgument('Branch is required.');
  if (newBranch) {
    await validateBranchName(root, newBranch).catch(() => {
      throw invalidArgument('A branch cannot have this name.');
    });
  }
  const words = newBranch
    ? { description: 'Create the branch', target: `${newBranch}${base ? ` from ${base}` : ''}` }
    : { description: 'Switch to the branch', target: branch };
  const start = newBranch ? base : branch;
  if (!start) return words;
  const change = { folder: root, before: 'HEAD', after: await findBranch(root, start) };
  return { ...words, ...(await describeSideEffects(change)) };
}

const BRING_IN = 'Bring in what others have pushed to this branch';

async function describeBrought(description: string, brought: Brought | null): Promise<Description> {
  if (!brought) return { description };
  const name = ['log', '-1', '--format=%h %s', brought.commit];
  const target = await run('git', name, brought.folder);
  return { description, target, ...(await describeSideEffects(brought)) };
}

async function describeAction(
  { payload = {} }: HostActionRequest,
  root: string,
  brought: Brought | null,
): Promise<Description> {
  switch (payload.operation) {
    case 'commit':
      return { description: 'Commit all changes' };
    case 'commit-staged':
      return { description: 'Commit the staged changes' };
    case 'push':
      return {
        description: 'Commit all changes and push the branch',
        target: await describeCurrentBranch(root),
      };
    case 'push-base':
      return { description: 'Push the commits on the branch into which pull requests go' };
    case 'create-pr':
      return {
        description: 'Commit all changes and open a pull request for the branch',
        target: await describeCurrentBranch(root),
      };
    case 'merge-pr':
      return describeBrought(`Merge the pull request #${Number(payload.prNumber)}`, brought);
    default:
      throw invalidArgument('Git action operation is required.');
  }
}

/**
 * Lists the texts that a collaborator wants to write in the host's name. Indents all lines but the first, so that a
 * text can't imitate another entry of the list.
 */
function listWrittenTexts(request: HostActionRequest): string[] {
  const { operationName, payload = {} } = request;
  const isPullRequest = /^github\.pr\.(?:create|post_code)$/.test(operationName);
  if (!isPullRequest && !commitOf(request)) return [];
  const getPullRequestText = (key: string) => isPullRequest && trimmedText(payload, key);
  const { findings } = payload;
  const texts = {
    title: getPullRequestText('title'),
    text: getPullRequestText('body'),
    message: trimmedText(payload, operationName === 'git.commit' ? 'message' : 'commitMessage'),
    // The cloud service's code review adds these texts.
    warning: getPullRequestText('verificationWarning'),
    summary: getPullRequestText('verificationSummary'),
    findings: isPullRequest && Array.isArray(findings) && findings.join('\n'),
  };
  return Object.entries(texts).flatMap(([name, text]) =>
    text ? [`${name}: ${text.replaceAll('\n', '\n  ')}`] : [],
  );
}

async function describeWithoutDetails(
  request: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
  brought: Brought | null,
): Promise<Description> {
  const { operationName } = request;
  switch (operationName) {
    case 'git.revert_file':
      return describeRevert(request, root, roots);
    case 'git.switch_branch':
      return describeSwitch(request, root);
    case 'git.commit':
      return { description: 'Commit all changes' };
    case 'git.push':
      return { description: 'Push the branch', target: await describeCurrentBranch(root) };
    case 'git.fetch':
      return { description: BRING_IN };
    case 'git.pull':
      return describeBrought(BRING_IN, brought);
    case 'git.action':
      return describeAction(request, root, brought);
    case 'github.pr.create':
      return {
        description: 'Open a pull request for the branch',
        target: await describeCurrentBranch(root),
      };
    case 'github.pr.merge':
      return describeBrought(`Merge the pull request #${Number(request.payload?.number)}`, brought);
    default:
      return { description: `Host operation: ${operationName}` };
  }
}

/** The effects of a collaborator's operation that the host has to see. */
export interface ShownByGuest {
  /** The changes that a pull or merge would make in the folder. */
  brought: Brought | null;
  /** The files that the operation would reveal to others. */
  files: readonly string[];
  /** The subjects of the host's own commits that would be pushed. */
  commits: readonly string[];
}

/** Describes an operation to the host, including which of his own files and commits others could read afterwards. */
export async function describeOperation(
  request: HostActionRequest,
  root: string,
  trustedRoots: Iterable<AllowedRoot>,
  { files, commits, brought }: ShownByGuest,
): Promise<Description> {
  const { target = '', ...description } = await describeWithoutDetails(
    request,
    root,
    trustedRoots,
    brought,
  );
  const complete = {
    ...description,
    target: [target, ...listWrittenTexts(request)].filter(Boolean).join('\n'),
  };
  const kinds = [files.length > 0 && 'files', commits.length > 0 && 'commits'].filter(Boolean);
  if (kinds.length === 0) return complete;
  const ownWork = kinds.join(' and ');
  const subjects = commits.map((subject) => `“${subject}”`);
  return {
    ...complete,
    description: `${complete.description}, with ${ownWork} of your own`,
    target: [complete.target, ...files, ...subjects].filter(Boolean).join('\n'),
    reason: `Whoever gets this work can then read these ${ownWork}.`,
  };
}
