/*
 * Answers requests about a project's pull requests and refreshes the open ones around pushes. A
 * request waits in its project's queue, is validated against the schema, checked against the
 * caller's role and the repository's existence, and then dispatched by its action. The reader,
 * merger, creator and comment manager are built on one shared store, so they work on the same pull
 * requests. Creating, editing and merging answer with the same details as a plain get: the record,
 * the extent of the diff and the merge state.
 */
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { isDiskFullError } from '../../error-response';
import type { ProjectStore } from '../../projects/project-store';
import { validate } from '../../request-body';
import { type Caller, type CloudContext, CloudError } from '../../service-module';
import type { AccountStore } from '../../sign-in/accounts';
import type { RepositoryStore } from '../repositories';
import { createPullRequestCommentManager } from './comments';
import { createPullRequestCreator } from './create-pull-request';
import { createPullRequestMerger } from './merge-pull-request';
import { createPageFromAllItems } from './pagination';
import { createPullRequestDiffReader } from './pull-request-diff';
import { createDiskFullError } from './pull-request-errors';
import { type CurrentPullRequest, createPullRequestReader } from './pull-request-reader';
import { createPullRequestRefStore } from './pull-request-refs';
import { createPullRequestStore, type PullRequest } from './pull-request-store';
import { createPullRequestRecord } from './records';
import { OWNER_ACTIONS, pullRequestRequest } from './request-schema';

export interface PullRequestServices {
  context: CloudContext;
  accounts: AccountStore;
  projects: Pick<ProjectStore, 'members'>;
  repositories: RepositoryStore;
  /** Returns the address of the git host. */
  address(): Promise<string>;
  onPullRequest(pullRequest: PullRequest): void;
}

/** Handles the pull requests of projects in Vostrel Git. */
export function createPullRequestApi(services: PullRequestServices) {
  const { context, accounts, repositories } = services;
  const store = createPullRequestStore(context.database, context.now, services.onPullRequest);
  const refs = createPullRequestRefStore(repositories);
  const diffReader = createPullRequestDiffReader(repositories);
  const reader = createPullRequestReader(store, refs);
  const merger = createPullRequestMerger({ ...services, store, refs });
  const createPullRequest = createPullRequestCreator({ repositories, store, refs, reader });
  const comments = createPullRequestCommentManager(context, accounts, services.projects, store);
  const requestQueue = new KeyedQueue();

  // Asks for the address once per record, so a list of 20 pull requests calls address() 20 times.
  const summary = async ({ pullRequest, commits }: CurrentPullRequest) =>
    createPullRequestRecord(accounts, await services.address(), pullRequest, commits);

  // Joins three sources, where later fields win over earlier ones. Mergeability is computed for
  // pull requests that are no longer open, too, but mergeable_state ignores it then: an open one
  // gives "clean" or "dirty", a merged one gives "closed" either way.
  async function details(found: CurrentPullRequest) {
    const extent = await diffReader.extent(found.pullRequest.project_id, found.commits);
    const isMergeable = await merger.isMergeable(found);
    const isOpen = found.pullRequest.state === 'open';
    const stateIfOpen = isMergeable ? 'clean' : 'dirty';
    return {
      ...(await summary(found)),
      ...extent,
      mergeable: isMergeable,
      mergeable_state: isOpen ? stateIfOpen : 'closed',
    };
  }

  async function perform(caller: Caller, projectId: string, body: unknown): Promise<unknown> {
    const wanted = validate(pullRequestRequest, body);
    const role = context.projectRole(caller.userId, projectId);
    // Listing pull requests must work even before the project's first push, when there is no repository yet.
    const isList = wanted.action === 'list' || wanted.action === 'find';
    // A caller without a role gets the same 404 as for a missing repository, so the answer doesn't
    // reveal whether the project exists. This has to precede the owner check, which would
    // otherwise answer 403 to outsiders.
    if (!role || !(isList || (await repositories.exists(projectId)))) {
      throw new CloudError(404, 'project_not_found', 'Project not found.');
    }
    if (role !== 'owner' && OWNER_ACTIONS.includes(wanted.action)) {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    // The actions create, list and find come first because their requests carry no number, which
    // the code after them needs.
    if (wanted.action === 'create') {
      const number = await createPullRequest(caller, projectId, wanted);
      return details(await reader.read(projectId, number));
    }
    if (wanted.action === 'list' || wanted.action === 'find') {
      // A find request can ask just for open or closed, and its closed is passed on as "ended". A
      // list request passes closed on unchanged, since it can also ask for merged.
      const state = wanted.action === 'find' && wanted.state === 'closed' ? 'ended' : wanted.state;
      const matchingPullRequests = await reader.list(projectId, { ...wanted, state });
      // Builds the records of all matches before the page is cut out, so a small limit shortens
      // the answer but doesn't save work here.
      const records = await Promise.all(matchingPullRequests.map(summary));
      return wanted.action === 'find' ? records : createPageFromAllItems(records, wanted);
    }

    const { number } = wanted;
    const currentPullRequest = await reader.read(projectId, number);
    const { pullRequest, commits } = currentPullRequest;
    // A new action in the schema also needs a case here; without one, the request would be
    // answered with undefined.
    switch (wanted.action) {
      case 'get':
        return details(currentPullRequest);
      case 'edit': {
        // The defaults apply to omitted fields only: an empty body replaces the stored text, while
        // a missing body keeps it. The commits read above are reused, because an edit changes just
        // the title and body.
        const { title = pullRequest.title, body = pullRequest.body } = wanted;
        return details({
          ...currentPullRequest,
          pullRequest: store.change(pullRequest, { title, body }),
        });
      }
      case 'files.list': {
        const { files, warning } = await diffReader.changes(projectId, commits);
        return { ...createPageFromAllItems(files, wanted), warning };
      }
      case 'activity':
        return {
          ...comments.shown(projectId, number),
          ...(await diffReader.commits(projectId, commits)),
        };
      case 'comments.list':
        return comments.list(projectId, wanted);
      case 'comments.get':
        return comments.read(projectId, wanted);
      case 'comments.create':
      case 'comments.upsert':
        return comments.write(caller, projectId, wanted);
      case 'merge.policy':
        return merger.policy(caller, currentPullRequest);
      case 'merge':
        await merger.merge(caller, currentPullRequest, wanted.expected_head).catch((error) => {
          // Reports a full disk with status 409, because clients show the message of such responses to the user.
          throw isDiskFullError(error) ? createDiskFullError() : error;
        });
        // Reads the pull request again, because currentPullRequest still holds the state from
        // before the merge.
        return details(await reader.read(projectId, number));
      case 'merge.result':
        return merger.result(caller, currentPullRequest);
    }
  }

  // Both functions share one queue and use the project as the key, so an update around a push
  // can't run in the middle of a merge in that project.
  return {
    /**
     * Runs the requests of each project one after the other, so that two merges into the same branch can't interfere.
     */
    perform: (caller: Caller, projectId: string, body: unknown) =>
      requestQueue.run(projectId, () => perform(caller, projectId, body)),

    /**
     * Updates the state of open pull requests. Must be called before and after each push: before, to keep the commits
     * of branches that the push deletes, and after, to find out which pull requests the push has merged or closed.
     */
    updateOpenPullRequests: (projectId: string) =>
      requestQueue.run(
        projectId,
        async () => void (await reader.list(projectId, { state: 'open' })),
      ),
  };
}

export type PullRequests = ReturnType<typeof createPullRequestApi>;
