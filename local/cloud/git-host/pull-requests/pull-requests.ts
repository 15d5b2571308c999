import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { type Caller, type CloudContext, CloudError } from '../../area';
import { isDiskFull } from '../../failure-answer';
import type { ProjectStore } from '../../projects/project-store';
import { accept } from '../../request-body';
import type { Accounts } from '../../sign-in/accounts';
import type { Repositories } from '../repositories';
import { createComments } from './comments';
import { createCommitKeeper } from './commit-keeper';
import { createCommitReader } from './commit-reader';
import { createFollowedPullRequests, type Followed } from './followed-pull-requests';
import { createMerging } from './merging';
import { pageOfAll } from './page-of';
import { createProposing } from './proposing';
import { createPullRequestStore, type PullRequest } from './pull-request-store';
import { pullRequestRecord } from './records';
import { diskFull } from './refusals';
import { OWNER_ACTIONS, pullRequestRequest } from './requests';

export interface PullRequestServices {
  context: CloudContext;
  accounts: Accounts;
  projects: Pick<ProjectStore, 'members'>;
  repositories: Repositories;
  /** Where the host is found. */
  address(): Promise<string>;
  onPullRequest(pullRequest: PullRequest): void;
}

/** Proposals to bring one branch of a project into another. */
export function createPullRequests(services: PullRequestServices) {
  const { context, accounts, repositories } = services;
  const store = createPullRequestStore(context.database, context.now, services.onPullRequest);
  const keeper = createCommitKeeper(repositories);
  const reader = createCommitReader(repositories);
  const followed = createFollowedPullRequests(store, keeper);
  const merging = createMerging({ ...services, store, keeper });
  const propose = createProposing({ repositories, store, keeper, followed });
  const comments = createComments(context, accounts, services.projects, store);
  const inTurn = new KeyedQueue();

  const summary = async ({ pullRequest, commits }: Followed) =>
    pullRequestRecord(accounts, await services.address(), pullRequest, commits);

  /** The summary, with what only the commits themselves can tell. */
  async function details(found: Followed) {
    const extent = await reader.extent(found.pullRequest.project_id, found.commits);
    const isMergeable = await merging.isMergeable(found);
    const isOpen = found.pullRequest.state === 'open';
    return {
      ...(await summary(found)),
      ...extent,
      mergeable: isMergeable,
      mergeable_state: isOpen ? (isMergeable ? 'clean' : 'dirty') : 'closed',
    };
  }

  async function perform(caller: Caller, projectId: string, body: unknown): Promise<unknown> {
    const wanted = accept(pullRequestRequest, body);
    const role = context.projectRole(caller.userId, projectId);
    // Before its first push a project has no repository, and so no pull requests.
    const isList = wanted.action === 'list' || wanted.action === 'find';
    if (!role || !(isList || (await repositories.exists(projectId)))) {
      throw new CloudError(404, 'project_not_found', 'Project not found.');
    }
    if (role !== 'owner' && OWNER_ACTIONS.includes(wanted.action)) {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (wanted.action === 'create') {
      const number = await propose(caller, projectId, wanted);
      return details(await followed.read(projectId, number));
    }
    if (wanted.action === 'list' || wanted.action === 'find') {
      const state = wanted.action === 'find' && wanted.state === 'closed' ? 'ended' : wanted.state;
      const found = await followed.list(projectId, { ...wanted, state });
      const records = await Promise.all(found.map(summary));
      return wanted.action === 'find' ? records : pageOfAll(records, wanted);
    }

    const { number } = wanted;
    const found = await followed.read(projectId, number);
    const { pullRequest, commits } = found;
    switch (wanted.action) {
      case 'get':
        return details(found);
      case 'edit': {
        const { title = pullRequest.title, body = pullRequest.body } = wanted;
        return details({ ...found, pullRequest: store.change(pullRequest, { title, body }) });
      }
      case 'files.list': {
        const { files, warning } = await reader.changes(projectId, commits);
        return { ...pageOfAll(files, wanted), warning };
      }
      case 'activity':
        return {
          ...comments.shown(projectId, number),
          ...(await reader.commits(projectId, commits)),
        };
      case 'comments.list':
        return comments.list(projectId, wanted);
      case 'comments.get':
        return comments.read(projectId, wanted);
      case 'comments.create':
      case 'comments.upsert':
        return comments.write(caller, projectId, wanted);
      case 'merge.policy':
        return merging.policy(caller, found);
      case 'merge':
        await merging.merge(caller, found, wanted.expected_head).catch((error) => {
          // As a refusal, so that the user hears why, and can merge again.
          throw isDiskFull(error) ? diskFull() : error;
        });
        return details(await followed.read(projectId, number));
      case 'merge.result':
        return merging.result(caller, found);
    }
  }

  return {
    /** One after the other in each project, so that two merges into one branch are both whole. */
    perform: (caller: Caller, projectId: string, body: unknown) =>
      inTurn.run(projectId, () => perform(caller, projectId, body)),

    /**
     * Before a push, which may take branches away, this keeps the commits of what is open; after it,
     * what was merged or closed by it is known.
     */
    followOpen: (projectId: string) =>
      inTurn.run(projectId, async () => void (await followed.list(projectId, { state: 'open' }))),
  };
}

export type PullRequests = ReturnType<typeof createPullRequests>;
