/*
 * Sets up a temporary Git repository for tests, and a platform service whose diff, stage, revert
 * and watch calls run the real functions directly in the test process. Other service members come
 * from `platformService`. The returned helpers write files and run Git in the same folder that the
 * service is given, so a test can change the repository and watch the UI react.
 */
import { appendFile, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { getErrorMessage } from '../../../../base/common/message-of';
import { findReasonCheckoutIsUnusable } from '../../../../base/node/git';
import { runGit } from '../../../../base/node/git/run-git-fixture';
import {
  readRealPathAndInode,
  type TrustedProjectRoot,
} from '../../../features/project-source/main/files/trusted-project-root';
import {
  createTemporaryFolder,
  makeRepository,
} from '../../../features/project-source/main/project-fixture';
import {
  revertProjectFile,
  stageProjectFile,
} from '../../../features/project-source/main/workspace/diffs/file-actions';
import {
  readGitDiff,
  readGitDiffFile,
  readGitDiffList,
  readGitDiffStatus,
} from '../../../features/project-source/main/workspace/diffs/git-diffs';
import { watchProject } from '../../../features/project-source/main/workspace/project-watch';
import type { IpcResult } from '../../../shared/ipc-result';
import '../../node-timers-fixture';
import { type PlatformService, platformService } from '../../services/platform/platform-service';

/**
 * Spreads the data next to `success`, so `{ diff }` becomes `{ success: true, diff }`. A rejection
 * becomes an error message instead of being thrown.
 */
async function toIpcResult<Data extends object>(reading: Promise<Data>): Promise<IpcResult<Data>> {
  try {
    return { success: true, ...(await reading) };
  } catch (error) {
    return { success: false, error: getErrorMessage(error) };
  }
}

/** Creates a repository, and a `PlatformService` that works on it with the real functions of the main process. */
export async function createTestCheckout() {
  const folder = await createTemporaryFolder(onTestFinished);
  await makeRepository(folder);
  const roots = [readRealPathAndInode(folder) as TrustedProjectRoot];
  const platform: PlatformService = {
    ...platformService,
    getGitDiff: (root, mode) => toIpcResult(readGitDiff(root, mode, roots)),
    // Checks the checkout first, because `toIpcResult` only passes on a message and couldn't add
    // the `WORKTREE_MISSING` code.
    getGitDiffList: async (root, mode) => {
      const error = findReasonCheckoutIsUnusable(root);
      if (error) return { success: false, code: 'WORKTREE_MISSING', error };
      return toIpcResult(readGitDiffList(root, mode, roots));
    },
    getGitDiffFile: (root, path, mode, oldPath) =>
      toIpcResult(readGitDiffFile(root, path, mode, roots, oldPath)),
    getGitDiffStatus: (root, path, mode) => toIpcResult(readGitDiffStatus(root, path, mode, roots)),
    stageFile: stageProjectFile,
    revertFile: revertProjectFile,
    watchProject: (root, onChange) =>
      watchProject(root, (path) => onChange({ kind: 'change', path })),
  };
  return {
    folder,
    platform,
    // Passes an identity with each command, so that commits work on machines where Git has no user
    // configured.
    git: async (...args: string[]) =>
      String(await runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], folder)),
    async write(name: string, text: string) {
      // Creates the parent folders first, so `name` may contain subfolders.
      await mkdir(dirname(join(folder, name)), { recursive: true });
      await writeFile(join(folder, name), text);
    },
    append: (name: string, text: string) => appendFile(join(folder, name), text),
  };
}
