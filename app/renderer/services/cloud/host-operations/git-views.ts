/*
 * Asks a chat's host for diffs, changed files, branches and the state for Git actions, and
 * rebuilds each answer from fields read by type. Each method runs one operation, returns an IPC
 * failure if the outcome has an error, and otherwise picks out the fields that its callers get.
 * Some missing fields get a default, such as an empty diff, while others stay undefined. Nothing
 * is cached, so two calls can see different states of the checkout.
 */
import type {
  GitDiffFileEntry,
  GitDiffFileText,
  GitDiffMode,
  GitDiffText,
} from '../../../../features/project-source/contract/diffs';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { IpcResult } from '../../../../shared/ipc-result';
import {
  asBoolean,
  asNumber,
  asRecord,
  asText,
  asTextList,
  type Fields,
  parseChoice,
  parseEntries,
} from './response-fields';
import { runHostOperation } from './run-host-operation';

/** Git operations that read the checkout of a chat whose agents work on another computer. */

const omitUndefined = (fields: Readonly<Record<string, string | undefined>>): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

/**
 * The statuses that are passed on to callers. `as const` keeps the literal types, which the entry
 * type of the diff contract needs.
 */
const FILE_STATUSES = [
  'added',
  'deleted',
  'renamed',
  'conflicted',
  'untracked',
  'modified',
] as const;

/**
 * A file without a path gives null, since nothing could be shown or requested for it. The
 * `oldPath` key exists only if the host sent a text for it.
 */
const readChangedFile = (file: Fields): GitDiffFileEntry | null => {
  const path = asText(file.path);
  if (path === undefined) return null;
  const oldPath = asText(file.oldPath);
  return {
    path,
    status: parseChoice(file.status, FILE_STATUSES, 'modified'),
    ...(oldPath !== undefined && { oldPath }),
  };
};

/**
 * Used for the main list and for the nested staged list, so each has a version of its own.
 */
const readChangedFiles = ({ files, version }: Fields) => ({
  files: parseEntries(files, readChangedFile),
  version: asText(version),
});

export const gitViews = {
  async readGitDiff(
    conversationId: string,
    mode: GitDiffMode = 'unstaged',
    workspacePath?: string,
  ): Promise<IpcResult<GitDiffText>> {
    // `omitUndefined` drops the `workspacePath` key if the caller gave no path, so the payload is
    // then just the mode.
    const outcome = await runHostOperation(conversationId, {
      name: 'git.diff',
      payload: omitUndefined({ mode, workspacePath }),
      fallback: 'Git diff returned an unsupported result.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const { diff, untrackedPaths, commitCount, baseRef } = outcome.result;
    // The commit count and the base are added only for the mode `committed`; in other modes the
    // keys are absent, even if the host sent them.
    return {
      success: true as const,
      diff: asText(diff) ?? '',
      untrackedPaths: asTextList(untrackedPaths),
      ...(mode === 'committed' && {
        commitCount: asNumber(commitCount),
        baseRef: asText(baseRef),
      }),
    };
  },

  async readGitDiffList(
    conversationId: string,
    mode: GitDiffMode = 'unstaged',
    workspacePath?: string,
  ) {
    const outcome = await runHostOperation(conversationId, {
      name: 'git.diff_list',
      payload: omitUndefined({ mode, workspacePath }),
      actionPrefix: 'git-diff-list',
      fallback: 'Git change list returned an unsupported result.',
    });
    // Passes on the error code as well, so that callers can tell failures of the list apart.
    if ('error' in outcome) return createIpcFailure(outcome.error, outcome.code);
    const { commitCount, baseRef, head } = outcome.result;
    // The staged list is optional: without a record from the host the key is left out, which
    // differs from a staged list with no files.
    const staged = asRecord(outcome.result.staged);
    // Unlike `readGitDiff`, this returns the commit count and the base in every mode, as undefined
    // if the host left them out.
    return {
      success: true as const,
      ...readChangedFiles(outcome.result),
      ...(staged && { staged: readChangedFiles(staged) }),
      commitCount: asNumber(commitCount),
      baseRef: asText(baseRef),
      head: asText(head),
    };
  },

  // To pass only `oldPath`, give undefined for the two arguments before it: the mode then falls
  // back to `unstaged`, and the workspace path is left out of the payload.
  async readGitDiffFile(
    conversationId: string,
    filePath: string,
    mode: GitDiffMode = 'unstaged',
    workspacePath?: string,
    oldPath?: string,
  ): Promise<IpcResult<GitDiffFileText>> {
    const outcome = await runHostOperation(conversationId, {
      name: 'git.diff_file',
      payload: omitUndefined({ filePath, mode, workspacePath, oldPath }),
      actionPrefix: 'git-diff-file',
      fallback: 'Git file diff returned an unsupported result.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const { diff, untracked } = outcome.result;
    // A missing `untracked` flag counts as false, and a missing diff as an empty text.
    return { success: true as const, diff: asText(diff) ?? '', untracked: Boolean(untracked) };
  },

  async readGitDiffStatus(
    conversationId: string,
    filePath: string,
    mode: GitDiffMode = 'unstaged',
  ) {
    const outcome = await runHostOperation(conversationId, {
      name: 'git.diff_status',
      payload: { filePath, mode },
      actionPrefix: 'git-diff-status',
      fallback: 'Git file status returned an unsupported result.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const { changed, status } = outcome.result;
    // A missing `changed` counts as unchanged, while a missing status stays undefined.
    return { success: true as const, changed: Boolean(changed), status: asText(status) };
  },

  async readGitActionView(conversationId: string) {
    const outcome = await runHostOperation(conversationId, {
      name: 'git.action_view',
      actionPrefix: 'git-action-view',
      fallback: 'Git action state returned an unsupported result.',
    });
    // Returns more than the other methods do on failure. The code and the retry flag let callers
    // decide whether to ask again, and the conversation comes along if the outcome has one, as
    // when the service confirms that the host is offline.
    if ('error' in outcome) {
      const { error, code, retryable, conversation } = outcome;
      return { ...createIpcFailure(error), code, retryable, ...(conversation && { conversation }) };
    }
    const { snapshot, conversation } = outcome.result;
    return {
      success: true as const,
      snapshot: asRecord(snapshot),
      conversation: asRecord(conversation),
    };
  },

  async listGitBranches(conversationId: string, query = '') {
    // An empty query is sent too, so the payload always has the key.
    const outcome = await runHostOperation(conversationId, {
      name: 'git.branches',
      payload: { query },
      fallback: 'Git branches returned an unsupported result.',
    });
    if ('error' in outcome) return createIpcFailure(outcome.error);
    const { success, branches, currentBranch } = outcome.result;
    // A missing `success` counts as true because the outcome had no error. Entries need a text as
    // their name, and a missing `current` becomes false. The current branch is null, not
    // undefined, if the host names none.
    return {
      success: asBoolean(success) ?? true,
      branches: parseEntries(branches, ({ name, current }) =>
        typeof name === 'string' ? { name, current: Boolean(current) } : null,
      ),
      currentBranch: asText(currentBranch) ?? null,
    };
  },
};
