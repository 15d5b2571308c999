import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { IGNORE_CHANGE_WARNING } from '../../../../../base/common/collaborator-permissions';
import { RULES_FILE } from '../../../../../base/common/rules-file';
import {
  getCheckoutRoot,
  isCollaboratorWorktree,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import type { GitRevertMode } from '../../contract/diffs';
import type { AllowedRoot } from '../files/allowed-roots';
import { readCheckedOutBranch, validateBranchName } from '../workspace/branch-names';
import { PLAIN_DIFF } from '../workspace/diffs/committed-range';
import { readGitDiffFile } from '../workspace/diffs/git-diffs';
import { run } from '../workspace/run-command';
import { resolveBranchStartPoint } from '../workspace/worktrees/branches';
import { getChangesToCommit } from './classify-operation';
import { parseFileRevertMode } from './git-operations';
import { getFilePath, getTrimmedText, invalidArgument } from './host-operation';
import type { IncomingChanges } from './incoming-changes';

/** The question about a collaborator's operation that the host, the user of this computer, has to answer. */
export interface HostQuestion {
  conversationId: string;
  guestId: string;
  operationName: string;
  projectPath: string;
  description: string;
  /** The operation's target, such as the name of a branch. A collaborator may have chosen this name. */
  target: string;
  reason: string;
  /** The changes that the operation would make, as a diff. */
  patch: string;
}

/**
 * Asks the host, and returns whether the host has allowed the operation. When the signal is aborted, the question is
 * withdrawn.
 */
export type AskHostToAllowAction = (
  question: HostQuestion,
  signal: AbortSignal,
) => Promise<boolean>;

type Description = Pick<HostQuestion, 'description'> &
  Partial<Pick<HostQuestion, 'target' | 'reason' | 'patch'>>;

async function describeCurrentBranch(root: string): Promise<string> {
  const [branch, commit] = await Promise.all([
    readCheckedOutBranch(root),
    run('git', ['rev-parse', '--short', 'HEAD'], root),
  ]);
  return `${branch ?? 'HEAD'} at ${commit}`;
}

/** Returns the diff in the opposite direction, because a revert undoes the changes. Empty if no lines change. */
function reverseDiff(path: string, diff: string): string {
  const start = diff.search(/^@@ /m);
  if (start < 0) return '';
  const hunks = diff
    .slice(start)
    .replace(/^@@ -(\S+) \+(\S+) @@/gm, '@@ -$2 +$1 @@')
    .replace(/^[+-]/gm, (sign) => (sign === '+' ? '-' : '+'))
    .replace(/\n?$/, '\n')
    // Moves removed lines before added ones, as in an ordinary diff.
    .replace(/((?:^\+.*\n(?:^\\.*\n)?)+)((?:^-.*\n(?:^\\.*\n)?)+)/gm, '$2$1');
  return `--- ${path}\n+++ ${path}\n${hunks}`;
}

const REVERTS: Record<GitRevertMode, string> = {
  unstaged: 'Discard unstaged changes',
  staged: 'Unstage',
  untracked: 'Delete',
};

/** Matches `.gitignore` files in all folders. Ignores case, because some file systems do. */
const IGNORE_FILES = ':(icase,glob)**/.gitignore';
const IS_IGNORE_FILE = /(?:^|\/)\.gitignore$/i;

/**
 * Returns whether a revert would change `.gitignore` files, which could show hidden files to a collaborator. The path
 * may be a folder.
 */
async function canRevealIgnoredFiles(
  root: string,
  path: string,
  mode: GitRevertMode,
): Promise<boolean> {
  // The mode `staged` only unstages changes, so no file changes. A collaborator's worktree contains no private files
  // that could be revealed.
  if (mode === 'staged' || (await isCollaboratorWorktree(root))) return false;
  const list =
    mode === 'untracked'
      ? ['ls-files', '--others', '--exclude-standard', '-z']
      : ['diff', '--name-only', '--no-renames', '-z', 'HEAD'];
  const names = await runGitAndSplitOutputAtNul(
    ['--literal-pathspecs', ...list, '--', path],
    getCheckoutRoot(root),
  );
  return names.some((name) => IS_IGNORE_FILE.test(name));
}

/**
 * Describes what a collaborator's revert would change. The user of this computer reads this description before allowing
 * the revert.
 */
async function describeRevert(
  { payload = {} }: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
): Promise<Description> {
  const path = getFilePath(payload);
  const mode = parseFileRevertMode(payload);
  const diffMode = mode === 'staged' ? 'staged' : 'unstaged';
  const { diff } = await readGitDiffFile(root, path, diffMode, roots);
  const isRevealing = await canRevealIgnoredFiles(root, path, mode);
  return {
    description: REVERTS[mode],
    target: path,
    patch: reverseDiff(path, diff),
    ...(isRevealing && { reason: IGNORE_CHANGE_WARNING }),
  };
}

/** The changes that a pull or merge would bring into a folder on this computer. */
type Change = Omit<IncomingChanges, 'commit'>;

/** Returns the diff of the files that match a pattern, or an empty string if they don't change. */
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
  const reasons: string[] = [];
  const diffs: string[] = [];
  const instructionsDiff = await getDiffOf(RULES_FILE, change);
  if (instructionsDiff) {
    reasons.push(
      `This action changes ${RULES_FILE}, which contains instructions for the agents in your own chats.`,
    );
    diffs.push(instructionsDiff);
  }
  // A collaborator's worktree contains no ignored files, so changed ignore rules can't expose any there.
  const isForGuest = await isCollaboratorWorktree(change.folder);
  const ignoreRulesDiff = isForGuest ? '' : await getDiffOf(IGNORE_FILES, change);
  if (ignoreRulesDiff) {
    reasons.push(IGNORE_CHANGE_WARNING);
    diffs.push(ignoreRulesDiff);
  }
  return diffs.length > 0 ? { reason: reasons.join(' '), patch: diffs.join('\n') } : {};
}

async function findBranch(root: string, branch: string): Promise<string> {
  try {
    const start = await resolveBranchStartPoint(root, await validateBranchName(root, branch));
    await run('git', ['rev-parse', '--verify', '--quiet', `${start}^{commit}`], root);
    return start;
  } catch {
    throw invalidArgument('This branch does not exist.');
  }
}

/**
 * Describes which branch a collaborator wants to create or check out. Also warns if this would change the instructions
 * for agents or git's ignore rules.
 */
async function describeSwitch(
  { payload = {} }: HostActionRequest,
  root: string,
): Promise<Description> {
  const branch = getTrimmedText(payload, 'branch');
  const newBranch = getTrimmedText(payload, 'newBranch');
  const baseBranch = getTrimmedText(payload, 'baseBranch');
  if (!newBranch && !branch) throw invalidArgument('Branch is required.');
  if (newBranch) {
    await validateBranchName(root, newBranch).catch(() => {
      throw invalidArgument('This branch name is not valid.');
    });
  }
  const creation = baseBranch ? `${newBranch} from ${baseBranch}` : newBranch;
  const description = newBranch
    ? { description: 'Create the branch', target: creation }
    : { description: 'Switch to the branch', target: branch };
  // The branch whose files are checked out: the base branch if a new branch is created, otherwise the existing branch.
  const startBranch = newBranch ? baseBranch : branch;
  if (!startBranch) return description;
  const startPoint = await findBranch(root, startBranch);
  const change = { folder: root, before: 'HEAD', after: startPoint };
  return { ...description, ...(await describeSideEffects(change)) };
}

const PULL_DESCRIPTION = 'Get new commits that others have pushed to this branch';

async function describeIncomingChanges(
  description: string,
  incomingChanges: IncomingChanges | null,
): Promise<Description> {
  if (!incomingChanges) return { description };
  const describeCommit = ['log', '-1', '--format=%h %s', incomingChanges.commit];
  const target = await run('git', describeCommit, incomingChanges.folder);
  return { description, target, ...(await describeSideEffects(incomingChanges)) };
}

async function describeAction(
  request: HostActionRequest,
  root: string,
  incomingChanges: IncomingChanges | null,
): Promise<Description> {
  const { payload = {} } = request;
  const hasCommit = getChangesToCommit(request) !== null;
  switch (payload.operation) {
    case 'commit':
      return { description: 'Commit all changes' };
    case 'commit-staged':
      return { description: 'Commit the staged changes' };
    case 'push':
      return {
        description: hasCommit ? 'Commit all changes and push the branch' : 'Push the branch',
        target: await describeCurrentBranch(root),
      };
    case 'push-base':
      return { description: 'Push the base branch of this chat’s pull request' };
    case 'create-pr':
      return {
        description: hasCommit
          ? 'Commit all changes and open a pull request for the branch'
          : 'Open a pull request for the branch',
        target: await describeCurrentBranch(root),
      };
    case 'merge-pr':
      return describeIncomingChanges(
        `Merge pull request #${Number(payload.prNumber)}`,
        incomingChanges,
      );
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
  if (!isPullRequest && !getChangesToCommit(request)) return [];
  const getPullRequestText = (key: string) => isPullRequest && getTrimmedText(payload, key);
  const { findings } = payload;
  const texts = {
    title: getPullRequestText('title'),
    text: getPullRequestText('body'),
    message: getTrimmedText(payload, operationName === 'git.commit' ? 'message' : 'commitMessage'),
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
  incomingChanges: IncomingChanges | null,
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
      return { description: PULL_DESCRIPTION };
    case 'git.pull':
      return describeIncomingChanges(PULL_DESCRIPTION, incomingChanges);
    case 'git.action':
      return describeAction(request, root, incomingChanges);
    case 'github.pr.create':
      return {
        description: 'Open a pull request for the branch',
        target: await describeCurrentBranch(root),
      };
    case 'github.pr.merge':
      return describeIncomingChanges(
        `Merge pull request #${Number(request.payload?.number)}`,
        incomingChanges,
      );
    default:
      return { description: `Host operation: ${operationName}` };
  }
}

export interface OperationEffects {
  /** The changes that a pull or merge would make in the folder. */
  incomingChanges: IncomingChanges | null;
  /** The files that the operation would reveal to others. */
  files: readonly string[];
  commits: readonly string[];
}

/**
 * Describes an operation to the person hosting the session, who has to approve it. `files` and `commits` are that
 * person's own work that the operation would reveal to others.
 */
export async function describeOperationForApproval(
  request: HostActionRequest,
  root: string,
  trustedRoots: Iterable<AllowedRoot>,
  { files, commits, incomingChanges }: OperationEffects,
): Promise<Description> {
  const { target = '', ...description } = await describeWithoutDetails(
    request,
    root,
    trustedRoots,
    incomingChanges,
  );
  const completeDescription = {
    ...description,
    target: [target, ...listWrittenTexts(request)].filter(Boolean).join('\n'),
  };
  const kinds: string[] = [];
  if (files.length > 0) kinds.push('files');
  if (commits.length > 0) kinds.push('commits');
  if (kinds.length === 0) return completeDescription;
  const ownWork = kinds.join(' and ');
  const subjects = commits.map((subject) => `“${subject}”`);
  return {
    ...completeDescription,
    description: `${completeDescription.description}, including ${ownWork} of your own`,
    target: [completeDescription.target, ...files, ...subjects].filter(Boolean).join('\n'),
    reason: `Everyone with access to this work can then read these ${ownWork}.`,
  };
}
