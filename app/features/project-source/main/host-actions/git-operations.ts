import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  commitWithoutNewEnvFiles,
  type GitRunOptions,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { GitFileActionResult } from '../../contract/diffs';
import type { GitPublishState } from '../../contract/publish-state';
import { fetchPinnedGitBranch, transportFor } from '../custody/pinned-fetch';
import { fastForward, followBranch } from '../merged-work/follow-branch';
import { createGitCommit, findCommitObstacle } from '../publishing/commit';
import { validateCommitFileScope } from '../publishing/commit-scope';
import {
  assertPublicationCommitSnapshot,
  draftForStillChanges,
  readPublicationCommitInspection,
} from '../publishing/commit-snapshot';
import { commitWithDraft } from '../publishing/kept-message';
import { readGitPublishState, readStateForCommit } from '../publishing/publish-state';
import { type GitPushTarget, pushGitBranch } from '../publishing/push';
import { draftGitCommitMessageForProject } from '../workspace/actions/draft-commit';
import type { GitActionRunServices } from '../workspace/actions/run-git-action';
import { revertProjectFile, stageProjectFile } from '../workspace/diffs/file-actions';
import {
  readGitDiff,
  readGitDiffFile,
  readGitDiffList,
  readGitDiffStatus,
} from '../workspace/diffs/git-diffs';
import { buildLocalContext } from '../workspace/git-context';
import {
  assertNoConsentNeeded,
  type IsSent,
  removeLeftOutFiles,
} from '../workspace/own-work/user-consent';
import {
  listGitBranchesForProject,
  switchGitBranchForProject,
} from '../workspace/worktrees/branches';
import { authorizedGitSource, authorizedGitTarget } from './authorized-target';
import type { GitActionServices } from './git-action-operations';
import {
  choiceOf,
  filePathOf,
  type HostOperation,
  type HostOperationCall,
  type HostPayload,
  hiddenFile,
  invalidArgument,
  staleState,
  textOf,
  trimmedText,
} from './host-operation';

const LONGEST_SAVED_MESSAGE = 4096;

const diffMode = ({ mode }: HostPayload) =>
  choiceOf(mode, ['unstaged', 'staged'], 'Unsupported git diff mode.');
const changesMode = (payload: HostPayload) =>
  payload.mode === 'committed' ? 'committed' : diffMode(payload);
export const revertMode = ({ mode }: HostPayload) =>
  choiceOf(mode, ['unstaged', 'staged', 'untracked'], 'Unsupported git revert mode.');

const branchMoved = (expected: string, current: string) =>
  `The checked-out branch changed from ${expected} to ${current || 'detached HEAD'}.`;

/** Reads the checkout's state. Fails if it is no longer on the branch that the caller expects. */
async function readExpectedState(root: string, expected: string): Promise<GitPublishState> {
  const state = await readStateForCommit(root);
  if (expected && state.branch !== expected) throw new Error(branchMoved(expected, state.branch));
  return state;
}

function toResponse(result: GitFileActionResult, defaultMessage: string): object {
  if (result.success) return { success: true };
  throw invalidArgument(result.error.trim() || defaultMessage);
}

/** Creates an operation that updates a checkout from the only address that is authorized for its branch. */
const syncBranch =
  (update: (call: HostOperationCall, target: GitPushTarget) => Promise<unknown>): HostOperation =>
  (call) =>
    withProjectGitLock(call.root, async () => {
      const { root, payload } = call;
      await update(call, await authorizedGitSource(root, payload));
      return { status: await readStateForCommit(root) };
    });

/** Returns the options for a push to exactly this target, with the credentials for its address. */
const getPushOptions = (target: GitPushTarget, root: string) => ({
  target,
  strictRemoteUrl: true,
  // Over SSH, git uses the user's own keys.
  ...(target.url.startsWith('https:') && {
    resolveTransport: (url: string) => transportFor('push', url, root),
  }),
});

/** Creates the git operations that the cloud service can request for a conversation's checkout. */
export function createGitOperations(
  services: Pick<
    GitActionRunServices,
    'getAllowedProjectRoots' | 'generateCommitDraft' | 'resolveIdentity'
  > &
    Pick<GitActionServices, 'isSent'> &
    Pick<GitRunOptions, 'env'>,
): Record<string, HostOperation> {
  const { getAllowedProjectRoots: roots, resolveIdentity } = services;
  const isSentFor =
    ({ conversationId }: HostActionRequest): IsSent =>
    (checkout) =>
      services.isSent(checkout, conversationId);

  const inspectChanges = async ({ root, payload, guest }: HostOperationCall) => {
    if (diffMode(payload) !== 'unstaged') {
      throw invalidArgument('Commit inspection requires unstaged mode.');
    }
    const inspect = async () => {
      const { diff, untrackedPaths } = await readGitDiff(root, 'unstaged', roots(), {
        isHidden: guest?.hides,
      });
      const { diff: stagedDiff } = await readGitDiff(root, 'staged', roots(), {
        isHidden: guest?.hides,
      });
      return { diff, untrackedPaths, stagedDiff };
    };
    return commitWithoutNewEnvFiles(root, () => readPublicationCommitInspection(root, inspect));
  };

  const commit: HostOperation = ({ root, payload, request, guest }) =>
    withProjectGitLock(root, async () => {
      const expected = trimmedText(payload, 'expectedBranch');
      const initial = await readExpectedState(root, expected);
      const given = trimmedText(payload, 'message');
      const isSaved = given && given.length <= LONGEST_SAVED_MESSAGE;
      if (payload.postCodeAction === true && !isSaved) {
        throw new Error(
          'A commit message of at most 4096 characters is required for automatic save.',
        );
      }
      const { changedFiles: scope, expectedCommitSnapshot: snapshot } = payload;
      const changedFiles = scope === undefined ? undefined : validateCommitFileScope(scope);
      const isSent = isSentFor(request);
      // The host has already decided about a collaborator's commit. His own files stay excluded if he has said so
      // before.
      if (guest) await removeLeftOutFiles(root, isSent);
      else await assertNoConsentNeeded(root, { staged: changedFiles, isSent, isSending: false });

      const write = async (message: string) => {
        await readExpectedState(root, expected || initial.branch);
        return commitWithoutNewEnvFiles(root, async () => {
          if (snapshot !== undefined) await assertPublicationCommitSnapshot(root, snapshot);
          return createGitCommit(root, message, { changedFiles, resolveIdentity, guest });
        });
      };
      const draft = () =>
        draftGitCommitMessageForProject(
          root,
          {
            branch: expected || null,
            conversation_title: null,
            model_selection: null,
            funding_conversation_id: request.conversationId,
          },
          services,
          { guest },
        );
      const draftAndWrite = async () => {
        const obstacle = await findCommitObstacle(root, { resolveIdentity });
        if (obstacle) throw new Error(obstacle);
        const draftOnce = () => draftForStillChanges(root, draft);
        return commitWithDraft(root, initial, draftOnce, write, { guest });
      };
      const result = await (given ? write(given) : draftAndWrite());
      if (!result.success) throw new Error(result.error || 'Commit failed.');
      return { commit: result.commit, status: await readStateForCommit(root) };
    });

  return {
    'git.status': ({ root }) => readGitPublishState(root),
    'git.diff': (call) =>
      call.payload.includeCommitSnapshot === true
        ? inspectChanges(call)
        : readGitDiff(call.root, changesMode(call.payload), roots(), {
            isHidden: call.guest?.hides,
          }),
    'git.diff_list': async ({ root, payload }) =>
      readGitDiffList(root, changesMode(payload), roots()),
    'git.diff_file': async ({ root, payload, guest }) => {
      const path = filePathOf(payload);
      const mode = changesMode(payload);
      const oldPath = 'oldPath' in payload ? filePathOf(payload, 'oldPath') : undefined;
      if (guest?.hides(path) || guest?.hides(oldPath ?? '')) throw hiddenFile();
      return readGitDiffFile(root, path, mode, roots(), oldPath, guest?.hides);
    },
    'git.diff_status': async ({ root, payload }) =>
      readGitDiffStatus(root, filePathOf(payload), diffMode(payload), roots()),
    'git.context': async ({ root }) => ({ success: true, context: await buildLocalContext(root) }),
    'git.branches': async ({ root, payload }) => ({
      success: true,
      ...(await listGitBranchesForProject(root, trimmedText(payload, 'query'))),
    }),
    'git.commit': commit,
    'git.push': async ({ root, payload, request, guest }) => {
      const state = await readExpectedState(root, trimmedText(payload, 'expectedBranch'));
      const target = await authorizedGitTarget(root, payload, state);
      const isSent = isSentFor(request);
      const extent = { staged: [], isSent, isSending: true, isPush: !target };
      if (!guest) await assertNoConsentNeeded(root, extent);
      const result = await pushGitBranch(root, target ? getPushOptions(target, root) : {});
      if (!result.success) throw new Error(result.error || 'Push failed.');
      return { upstreamSet: result.upstreamSet, status: await readStateForCommit(root) };
    },
    'git.fetch': syncBranch(({ root }, { remote: name, url, branch }) =>
      fetchPinnedGitBranch(root, { name, url }, branch),
    ),
    'git.pull': syncBranch(({ root, guest }, { remote: name, url, branch }) =>
      followBranch(root, { name, url }, branch, fastForward, guest?.mayBring),
    ),
    'git.stage_file': async ({ root, payload }) =>
      toResponse(await stageProjectFile(root, filePathOf(payload)), 'Failed to stage file.'),
    'git.revert_file': async ({ root, payload }) => {
      const path = filePathOf(payload);
      const result = await revertProjectFile(root, path, revertMode(payload));
      return toResponse(result, 'Failed to revert file.');
    },
    'git.switch_branch': async ({ root, payload }) => {
      const expected = trimmedText(payload, 'expectedBranch');
      const current = expected ? (await buildLocalContext(root)).branch : '';
      if (current !== expected) throw staleState(branchMoved(expected, current));
      const [branch, newBranch] = [
        trimmedText(payload, 'branch'),
        trimmedText(payload, 'newBranch'),
      ];
      if (!branch && !newBranch) throw invalidArgument('Branch is required.');
      const baseBranch = textOf(payload, 'baseBranch').trim();
      const switched = await switchGitBranchForProject(root, { branch, newBranch, baseBranch });
      return { success: true, ...switched };
    },
  };
}
