import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { canonicalRuntimePath, isSameFolder } from '../../../../../base/node/canonical-path';
import {
  hasGitEntry,
  lossOfCheckout,
  resolvedGitPath,
  runCommand,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type {
  ConversationMetadataPatch,
  ConversationRecord,
} from '../../contract/conversation-record';
import type { ConversationGitMetadata, GitContext } from '../../contract/git-context';

const GIT_COMMAND_TIMEOUT_MS = 60_000;
const GITHUB_TIMEOUT_MS = 5000;
const TOLD_BY_GITHUB_MS = 5 * 60_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const DEFAULT_BRANCHES = ['main', 'master', 'develop', 'trunk'];

export type ProjectAdmission =
  | { success: true; resolved: string }
  | { success: false; error: string; code?: 'WORKTREE_MISSING' | 'NOT_A_REPO' };

/** Whether the window may use git in this folder. */
export function validateRegisteredProject(
  projectPath: unknown,
  isProjectRootRegistered: (path: string) => boolean,
  allowNonGit = false,
): ProjectAdmission {
  if (typeof projectPath !== 'string' || !projectPath) {
    return { success: false, error: 'Project path is required' };
  }
  const absolute = resolve(projectPath);
  const loss = lossOfCheckout(absolute);
  if (loss) return { success: false, code: 'WORKTREE_MISSING', error: loss };
  const resolved = canonicalFilesystemPath(absolute);
  if (!isProjectRootRegistered(resolved) && !isProjectRootRegistered(absolute)) {
    return { success: false, error: 'Project path is not registered' };
  }
  if (!allowNonGit && !hasGitEntry(resolved)) {
    return { success: false, code: 'NOT_A_REPO', error: 'Not a Git repository.' };
  }
  return { success: true, resolved };
}

export function canonicalFilesystemPath(path: string): string {
  if (!existsSync(path)) throw new Error(`Could not canonicalize worktree path: ${path}`);
  return canonicalRuntimePath(path);
}

/** What a command printed, or an error in its own words, which are English. */
export async function run(
  command: string,
  args: readonly string[],
  folder: string,
  timeoutMs = GIT_COMMAND_TIMEOUT_MS,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string> {
  const result = await runCommand(command === 'git' ? resolvedGitPath : command, args, folder, {
    timeoutMs,
    maxBuffer: MAX_OUTPUT_BYTES,
    env,
    includeErrorMessage: true,
  });
  if (result.code !== 0) throw new Error(result.stderr.trim() || result.errorMessage);
  return result.stdout.trim();
}

/** Every branch name that comes from outside passes here before git sees it. */
export async function validateBranchName(
  folder: string,
  branchName: string,
  label = 'Branch',
): Promise<string> {
  const name = branchName.trim();
  if (!name) throw new Error(`${label} is required`);
  await run('git', ['check-ref-format', '--branch', name], folder);
  return name;
}

const textOrNull = (answer: Promise<string>): Promise<string | null> =>
  answer.then(
    (text) => text || null,
    () => null,
  );

/** What GitHub has said of a checkout's remotes, or that it has said nothing. */
const toldByGitHub = new Map<string, { until: number; branch: Promise<string | null> }>();

/** Each look at a checkout asks for it, and nobody should wait for the network each time, or for long. */
function askGitHub(folder: string, remotes: string): Promise<string | null> {
  const key = `${folder}\n${remotes}`;
  const known = toldByGitHub.get(key);
  if (known && Date.now() < known.until) return known.branch;
  const question = ['--json', 'defaultBranchRef', '--jq', '.defaultBranchRef.name'];
  const answer = textOrNull(run('gh', ['repo', 'view', ...question], folder, GITHUB_TIMEOUT_MS));
  // What it said before holds while it is out of reach.
  const branch = answer.then(async (told) => told ?? (await known?.branch) ?? null);
  toldByGitHub.set(key, { until: Date.now() + TOLD_BY_GITHUB_MS, branch });
  return branch;
}

export async function detectDefaultBranch(folder: string): Promise<string | null> {
  const git = (...args: string[]) => textOrNull(run('git', args, folder));
  const remote = await git('symbolic-ref', '--short', 'refs/remotes/origin/HEAD');
  const [, ofRemote] = /^origin\/(.+)$/s.exec(remote ?? '') ?? [];
  if (ofRemote) return ofRemote;
  // Beside a bare repository, which nobody checks out, that one's own branch is the default.
  if ((await git('config', '--bool', 'core.bare')) === 'true') {
    const ofRepository = await git('symbolic-ref', '--quiet', 'main-worktree/HEAD');
    if (ofRepository) return branchNameOf(ofRepository);
  }

  const remotes = (await git('remote', '--verbose')) ?? '';
  const isOnGitHub = remotes
    .split('\n')
    .some((line) => parseGitHubRepositoryFullName(line.split(/\s/)[1] ?? ''));
  const ofGitHub = isOnGitHub && (await askGitHub(folder, remotes));
  if (ofGitHub) return ofGitHub;

  for (const name of DEFAULT_BRANCHES) {
    for (const ref of [`refs/heads/${name}`, `refs/remotes/origin/${name}`]) {
      if (await git('show-ref', '--verify', ref)) return name;
    }
  }
  return null;
}

/** Git's own short names differ where a tag is called like the branch. */
export const branchNameOf = (ref: string): string => ref.replace(/^refs\/heads\//, '');

/** Null while no branch is checked out. */
export async function checkedOutBranch(folder: string): Promise<string | null> {
  const ref = await textOrNull(run('git', ['symbolic-ref', '--quiet', 'HEAD'], folder));
  return ref && branchNameOf(ref);
}

/** The context of a repository's top level. */
export async function buildLocalContext(projectPath: string): Promise<GitContext> {
  const answer = await run('git', ['rev-parse', '--show-toplevel'], projectPath);
  const topLevel = canonicalFilesystemPath(answer);
  const branch = await checkedOutBranch(projectPath);
  if (!isSameFolder(topLevel, projectPath)) {
    throw new Error('Git workflows require registering the repository root.');
  }
  if (!branch) {
    throw new Error('Check out a local branch before using git actions in Vostrel.');
  }
  return {
    mode: 'local',
    originalProjectPath: topLevel,
    resolvedProjectPath: topLevel,
    branch,
    baseBranch: await detectDefaultBranch(projectPath),
    repoRoot: topLevel,
    worktreePath: null,
  };
}

export const contextToMetadata = (context: GitContext): ConversationGitMetadata => ({
  mode: context.mode,
  resolved_project_path: context.resolvedProjectPath,
  branch: context.branch,
  base_branch: context.baseBranch ?? null,
  repo_root: context.repoRoot,
  worktree_path: context.worktreePath ?? null,
  updated_at: new Date().toISOString(),
});

/** Whether the conversation is bound to this very worktree. */
export function conversationMatchesWorktreeContext(
  conversation: ConversationRecord,
  context: GitContext,
): boolean {
  const git = conversation.metadata?.git;
  if (git?.mode !== 'worktree' || git.branch !== context.branch) return false;
  return (
    isSameFolder(git.resolved_project_path, context.resolvedProjectPath) &&
    isSameFolder(git.worktree_path, context.worktreePath) &&
    isSameFolder(git.repo_root, context.repoRoot)
  );
}

/** The cloud service's conversations, as far as their checkouts are concerned. */
export interface ConversationGitCalls {
  fetchConversationForPromptContext(conversationId: string): Promise<ConversationRecord | null>;
  updateConversationGitMetadata(
    conversationId: string,
    update: ConversationMetadataPatch,
  ): Promise<ConversationRecord>;
}

/** Binds the conversation to the checkout; all else in its metadata stays. */
export const persistConversationGitMetadata = (
  calls: ConversationGitCalls,
  conversationId: string,
  context: GitContext,
): Promise<ConversationRecord> =>
  calls.updateConversationGitMetadata(conversationId, {
    metadata: { git: contextToMetadata(context) },
  });

export async function fetchConversationForWorktreeReconciliation(
  calls: ConversationGitCalls,
  conversationId: string,
): Promise<ConversationRecord> {
  const conversation = await calls.fetchConversationForPromptContext(conversationId);
  if (conversation) return conversation;
  throw new Error('Authoritative conversation state was unavailable after worktree handoff.');
}
