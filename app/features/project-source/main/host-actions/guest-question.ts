import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { IGNORE_CHANGE_WARNING } from '../../../../../base/common/guest-permissions';
import { RULES_FILE } from '../../../../../base/common/rules-file';
import { isGuestWorktree, listWithGit, topLevelOf } from '../../../../../base/node/git';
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

/** What the host is asked before an operation that a guest wants. */
export interface GuestQuestion {
  conversationId: string;
  guestId: string;
  operationName: string;
  projectPath: string;
  /** Such as "Push the branch". */
  description: string;
  /** What it names, in words that a guest may have chosen. */
  target: string;
  /** What the host should know besides. */
  reason: string;
  /** The changes that it is about, as a diff. */
  patch: string;
}

/** Answers whether the host has allowed it; once the signal ends, the question is withdrawn. */
export type AskHost = (question: GuestQuestion, signal: AbortSignal) => Promise<boolean>;

type Words = Pick<GuestQuestion, 'description'> &
  Partial<Pick<GuestQuestion, 'target' | 'reason' | 'patch'>>;

/** The branch with its commit: another one is another question. */
async function pushed(root: string): Promise<string> {
  const [branch, commit] = await Promise.all([
    checkedOutBranch(root),
    run('git', ['rev-parse', '--short', 'HEAD'], root),
  ]);
  return `${branch ?? 'HEAD'} at ${commit}`;
}

/** The lines as they are to change, which is the other way round; empty where there are none. */
function takenBack(path: string, diff: string): string {
  const start = diff.search(/^@@ /m);
  if (start < 0) return '';
  const hunks = diff
    .slice(start)
    .replace(/^@@ -(\S+) \+(\S+) @@/gm, '@@ -$2 +$1 @@')
    .replace(/^[+-]/gm, (sign) => (sign === '+' ? '-' : '+'))
    .replace(/\n?$/, '\n')
    // What goes stands above what comes.
    .replace(/((?:^\+.*\n(?:^\\.*\n)?)+)((?:^-.*\n(?:^\\.*\n)?)+)/gm, '$2$1');
  return `--- ${path}\n+++ ${path}\n${hunks}`;
}

const REVERTS: Record<GitRevertMode, string> = {
  unstaged: 'Discard the changes to',
  staged: 'Unstage',
  untracked: 'Delete',
};

/** Also in subfolders. Some file systems take small letters for capital ones. */
const IGNORE_FILES = ':(icase,glob)**/.gitignore';
const IS_IGNORE_FILE = /(?:^|\/)\.gitignore$/i;

/** Whether files that git has ignored may show; the path may be that of a folder. */
async function showsIgnored(root: string, path: string, mode: GitRevertMode): Promise<boolean> {
  if (mode === 'staged' || (await isGuestWorktree(root))) return false;
  const list =
    mode === 'untracked'
      ? ['ls-files', '--others', '--exclude-standard', '-z']
      : ['diff', '--name-only', '--no-renames', '-z', 'HEAD'];
  const names = await listWithGit(['--literal-pathspecs', ...list, '--', path], topLevelOf(root));
  return names.some((name) => IS_IGNORE_FILE.test(name));
}

async function describeRevert(
  { payload = {} }: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
): Promise<Words> {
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
    patch: takenBack(path, diff),
    ...((await showsIgnored(root, path, mode)) && { reason: IGNORE_CHANGE_WARNING }),
  };
}

/** What others' commits change in a folder of the host. */
type Change = Omit<Brought, 'commit'>;

/** How such files change; empty where they don't. */
async function changeOf(files: string, { folder, before, after }: Change): Promise<string> {
  const flags = [...PLAIN_DIFF, '--no-textconv', '--no-renames'];
  const diff = await run('git', ['diff', ...flags, before, after, '--', files], folder);
  return diff.replace(/^diff --git [\s\S]*?(?=^--- )/gm, '');
}

/** What changes beyond the files: what the host's agents follow, and what guests can read. */
async function describePower(change: Change): Promise<Partial<Words>> {
  const rules = await changeOf(RULES_FILE, change);
  const isForGuest = await isGuestWorktree(change.folder);
  const ignored = isForGuest ? '' : await changeOf(IGNORE_FILES, change);
  const reasons = [
    rules && `This changes what agents follow in your own prompts, too (${RULES_FILE}).`,
    ignored && IGNORE_CHANGE_WARNING,
  ];
  const patch = [rules, ignored].filter(Boolean).join('\n');
  return patch ? { reason: reasons.filter(Boolean).join(' '), patch } : {};
}

/** The host is asked about no name that is none. */
async function findBranch(root: string, branch: string): Promise<string> {
  try {
    const start = await resolveBranchStartPoint(root, await validateBranchName(root, branch));
    await run('git', ['rev-parse', '--verify', '--quiet', `${start}^{commit}`], root);
    return start;
  } catch {
    throw invalidArgument('There is no such branch.');
  }
}

async function describeSwitch({ payload = {} }: HostActionRequest, root: string): Promise<Words> {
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
  return { ...words, ...(await describePower(change)) };
}

const BRING_IN = 'Bring in what others have pushed to this branch';

async function describeBrought(description: string, brought: Brought | null): Promise<Words> {
  if (!brought) return { description };
  const name = ['log', '-1', '--format=%h %s', brought.commit];
  const target = await run('git', name, brought.folder);
  return { description, target, ...(await describePower(brought)) };
}

async function describeAction(
  { payload = {} }: HostActionRequest,
  root: string,
  brought: Brought | null,
): Promise<Words> {
  switch (payload.operation) {
    case 'commit':
      return { description: 'Commit all changes' };
    case 'commit-staged':
      return { description: 'Commit the staged changes' };
    case 'push':
      return { description: 'Commit all changes and push the branch', target: await pushed(root) };
    case 'push-base':
      return { description: 'Push the commits on the branch into which pull requests go' };
    case 'create-pr':
      return {
        description: 'Commit all changes and open a pull request for the branch',
        target: await pushed(root),
      };
    case 'merge-pr':
      return describeBrought(`Merge the pull request #${Number(payload.prNumber)}`, brought);
    default:
      throw invalidArgument('Git action operation is required.');
  }
}

/** What is to be written in the host's name, each text in lines that pass for nobody else's. */
function writtenFor(request: HostActionRequest): string[] {
  const { operationName, payload = {} } = request;
  const isPullRequest = /^github\.pr\.(?:create|post_code)$/.test(operationName);
  if (!isPullRequest && !commitOf(request)) return [];
  const proposed = (key: string) => isPullRequest && trimmedText(payload, key);
  const { findings } = payload;
  const texts = {
    title: proposed('title'),
    text: proposed('body'),
    message: trimmedText(payload, operationName === 'git.commit' ? 'message' : 'commitMessage'),
    // Those of a review.
    warning: proposed('verificationWarning'),
    summary: proposed('verificationSummary'),
    findings: isPullRequest && Array.isArray(findings) && findings.join('\n'),
  };
  return Object.entries(texts).flatMap(([name, text]) =>
    text ? [`${name}: ${text.replaceAll('\n', '\n  ')}`] : [],
  );
}

async function describeDeed(
  request: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
  brought: Brought | null,
): Promise<Words> {
  const { operationName } = request;
  switch (operationName) {
    case 'git.revert_file':
      return describeRevert(request, root, roots);
    case 'git.switch_branch':
      return describeSwitch(request, root);
    case 'git.commit':
      return { description: 'Commit all changes' };
    case 'git.push':
      return { description: 'Push the branch', target: await pushed(root) };
    case 'git.fetch':
      return { description: BRING_IN };
    case 'git.pull':
      return describeBrought(BRING_IN, brought);
    case 'git.action':
      return describeAction(request, root, brought);
    case 'github.pr.create':
      return { description: 'Open a pull request for the branch', target: await pushed(root) };
    case 'github.pr.merge':
      return describeBrought(`Merge the pull request #${Number(request.payload?.number)}`, brought);
    default:
      return { description: `Host operation: ${operationName}` };
  }
}

/** What the host is told of a guest's operation besides what it names. */
export interface ShownByGuest {
  /** By a pull or a merge. */
  brought: Brought | null;
  /** What others could read only after it. */
  files: readonly string[];
  /** Of the host's own, by what they are called. */
  commits: readonly string[];
}

/** An operation in the host's words, with what it shows to those from whom it was hidden. */
export async function describeOperation(
  request: HostActionRequest,
  root: string,
  roots: Iterable<AllowedRoot>,
  { files, commits, brought }: ShownByGuest,
): Promise<Words> {
  const { target = '', ...deed } = await describeDeed(request, root, roots, brought);
  const words = { ...deed, target: [target, ...writtenFor(request)].filter(Boolean).join('\n') };
  const kinds = [files.length > 0 && 'files', commits.length > 0 && 'commits'].filter(Boolean);
  if (kinds.length === 0) return words;
  const what = kinds.join(' and ');
  const subjects = commits.map((subject) => `“${subject}”`);
  return {
    ...words,
    description: `${words.description}, with ${what} of your own`,
    target: [words.target, ...files, ...subjects].filter(Boolean).join('\n'),
    reason: `Whoever gets this work can then read these ${what}.`,
  };
}
