/*
 * Answers GraphQL queries by running them against GitHub's published schema, with the simulation's
 * records as data. `answerQuery` builds a root for the caller's token, whose resolvers find
 * repositories and pull requests and describe them as plain objects. Fields that need git or
 * arguments are functions, which the GraphQL library calls when a query selects them. Mutations
 * change the shared records first and describe them afterwards. Errors thrown on the way end up in
 * the `errors` list of the answer.
 */
import type { schema as GitHubSchema } from '@octokit/graphql-schema';
import { buildSchema, type GraphQLSchema, graphql } from 'graphql';
import type { GitHub, Repository, Token, User } from './github';
import { type Check, GitHubError, type PullRequest, PullRequests } from './pull-requests';

let known: Promise<GraphQLSchema> | undefined;
/** Returns the schema that GitHub has published, so that invalid queries are rejected like by GitHub itself. */
const schema = () => {
  // The promise is stored rather than the schema, so queries that arrive during the import share
  // one parse of the large schema. `assumeValid` skips the validation of the schema itself, while
  // queries are still validated.
  known ??= import('@octokit/graphql-schema').then(
    ({ schema: published }: { schema: typeof GitHubSchema }) =>
      buildSchema(published.idl, { assumeValid: true }),
  );
  return known;
};

const NO_MORE = { hasNextPage: false, endCursor: null, hasPreviousPage: false };
/**
 * Offers the items both as `nodes` and as `edges`, because a query may select either. Everything
 * fits on one page, so arguments such as `first` have no effect.
 */
const listOf = <Node>(nodes: readonly Node[]) => ({
  nodes,
  totalCount: nodes.length,
  pageInfo: NO_MORE,
  edges: nodes.map((node) => ({ node, cursor: '' })),
});

const describeUser = ({ id, login }: User) => ({
  __typename: 'User',
  id: `U_${id}`,
  login,
  name: login,
  databaseId: id,
});

/**
 * `__typename` tells the GraphQL library which member of a union or interface an object is, here
 * for the contexts of a commit. A check without a conclusion counts as still running.
 */
function describeCheck({ name, conclusion, isRequired }: Check) {
  return {
    __typename: 'CheckRun',
    id: `C_${name}`,
    name,
    conclusion,
    isRequired,
    status: conclusion ? 'COMPLETED' : 'IN_PROGRESS',
    startedAt: null,
    completedAt: null,
    detailsUrl: `https://ci.example/${name}`,
    checkSuite: { workflowRun: null },
  };
}

function describeCommit(requests: PullRequests, oid: string) {
  // Checks belong to the whole simulation, not to a commit, so each described commit shows the
  // same ones. Without checks the rollup is null instead of an empty list.
  const { checks } = requests.github;
  return {
    __typename: 'Commit',
    oid,
    id: `G_${oid}`,
    statusCheckRollup: checks.length > 0 ? { contexts: listOf(checks.map(describeCheck)) } : null,
    parents: async () => {
      // Git prints the commit followed by its parents. "c a b" for a merge gives a and b, and the
      // first commit of a history gives an empty list.
      const [, ...parents] = (await requests.read('rev-list', '--parents', '-1', oid)).split(' ');
      return listOf(parents.map((parent) => ({ oid: parent })));
    },
  };
}

const CREATED_AT = '2026-01-01T00:00:00Z';
export const idOf = ({ number, repository }: PullRequest) => `PR_${repository}/${number}`;
/**
 * A recorded merge outranks the stored state. Otherwise the state is put in upper case, so "open"
 * becomes "OPEN", which is how the schema's enum and the `states` filter spell it.
 */
const stateOf = ({ merge, state }: PullRequest) => (merge ? 'MERGED' : state.toUpperCase());

function describePullRequest(requests: PullRequests, pr: PullRequest) {
  const { repository } = requests;
  // Reads the branch when the field is resolved, so a query sees the commits that were pushed
  // before it.
  const head = () => requests.headOf(pr);
  const commit = async () => describeCommit(requests, await head());
  return {
    __typename: 'PullRequest',
    id: idOf(pr),
    number: pr.number,
    title: pr.title,
    body: pr.body,
    isDraft: pr.draft,
    state: stateOf(pr),
    isCrossRepository: false,
    headRefName: pr.head,
    baseRefName: pr.base,
    headRefOid: head,
    createdAt: CREATED_AT,
    updatedAt: CREATED_AT,
    author: describeUser(pr.author),
    url: `https://github.com/${repository.full_name}/pull/${pr.number}`,
    headRepository: describeRepository(requests),
    headRepositoryOwner: describeUser(repository.owner),
    merged: pr.merge !== undefined,
    mergedBy: pr.merge && describeUser(pr.merge.by),
    mergeCommit: pr.merge && describeCommit(requests, pr.merge.commit),
    // Git is asked for conflicts only if the query selects this field.
    mergeable: async () => ((await requests.isMergeable(pr)) ? 'MERGEABLE' : 'CONFLICTING'),
    mergeStateStatus: requests.github.policy.state,
    reviewDecision: requests.github.policy.reviewDecision || null,
    isInMergeQueue: false,
    isMergeQueueEnabled: false,
    additions: 1,
    deletions: 0,
    changedFiles: 1,
    maintainerCanModify: false,
    // Lists just the head commit, however many the branch has, so `totalCount` is 1. That is
    // enough to reach the checks of the latest commit.
    commits: async () => listOf([{ commit: await commit() }]),
    ...Object.fromEntries(
      ['assignees', 'comments', 'labels', 'reviews', 'reviewRequests', 'projectCards'].map(
        (name) => [name, listOf([])],
      ),
    ),
    latestReviews: listOf([]),
    reactionGroups: [],
  };
}

interface ListArguments {
  states?: string[];
  headRefName?: string;
  baseRefName?: string;
}

/**
 * `describePullRequest` calls this right away for the head repository, so the pull requests below
 * must stay behind functions. Describing them eagerly would make the two call each other without
 * end.
 */
function describeRepository(requests: PullRequests): object {
  const { repository } = requests;
  const { id, full_name, owner, default_branch } = repository;
  return {
    __typename: 'Repository',
    id: `R_${id}`,
    databaseId: id,
    nameWithOwner: full_name,
    name: full_name.split('/')[1],
    owner: describeUser(owner),
    viewerPermission: 'ADMIN',
    squashMergeAllowed: requests.github.policy.allowsSquash,
    mergeCommitAllowed: true,
    rebaseMergeAllowed: true,
    hasIssuesEnabled: true,
    hasWikiEnabled: false,
    isPrivate: true,
    parent: null,
    isArchived: false,
    url: `https://github.com/${full_name}`,
    defaultBranchRef: { name: default_branch },
    pullRequest: ({ number }: { number: number }) =>
      describePullRequest(requests, requests.find(number)),
    // An omitted argument doesn't filter, because the branch is then compared with itself. With
    // `states: ['OPEN']` and `headRefName: 'topic'`, open pull requests from topic remain,
    // whatever their base.
    pullRequests: ({ states, headRefName, baseRefName }: ListArguments) =>
      listOf(
        requests
          .all()
          .filter(
            (pr) =>
              (!states || states.includes(stateOf(pr))) &&
              pr.head === (headRefName ?? pr.head) &&
              pr.base === (baseRefName ?? pr.base),
          )
          .map((pr) => describePullRequest(requests, pr)),
      ),
    object: ({ expression }: { expression: string }) => describeCommit(requests, expression),
  };
}

type Input<Members> = { input: Members };

/** Returns the resolvers for all queries and mutations. */
function rootFor(github: GitHub, token: Token) {
  const { user } = token;
  const repositoryOf = (fullName: string): Repository => {
    const found = github.find(fullName, token);
    if (found) return found;
    throw new GitHubError(404, `Could not resolve to a Repository with the name '${fullName}'.`);
  };
  const requestsOf = (repository: Repository) => new PullRequests(github, repository);
  // Finds the pull request by its id, then checks that the token can access its repository. Both
  // failures give the same message, so a caller can't tell a withheld pull request from a missing
  // one.
  const pullRequestOf = (id: string) => {
    const found = github.pullRequests.find((pr) => idOf(pr) === id);
    const repository = found && github.find(found.repository, token);
    if (repository) return { requests: requestsOf(repository), pr: found };
    throw new GitHubError(404, `Could not resolve to a node with the global id of '${id}'.`);
  };
  // Wraps a pull request in the shape that the mutations return. Call it after the change, because
  // fields such as `state` are computed at once.
  const answer = ({ requests, pr }: ReturnType<typeof pullRequestOf>) => ({
    pullRequest: describePullRequest(requests, pr),
  });
  const setDraft =
    (draft: boolean) =>
    ({ input }: Input<{ pullRequestId: string }>) => {
      const found = pullRequestOf(input.pullRequestId);
      // This changes the record in `github.pullRequests` itself, so later queries see the new
      // value.
      found.pr.draft = draft;
      return answer(found);
    };
  return {
    viewer: describeUser(user),
    // Only ids of pull requests are resolved here. Other ids, such as "R_100", lead to the 404
    // error.
    node: ({ id }: { id: string }) => answer(pullRequestOf(id)).pullRequest,
    search: { ...listOf([]), issueCount: 0 },
    repository: ({ owner, name }: { owner: string; name: string }) =>
      describeRepository(requestsOf(repositoryOf(`${owner}/${name}`))),
    async createRepository({ input }: Input<{ name: string }>) {
      const repository = await github.createRepository(`${user.login}/${input.name}`);
      if (!repository) throw new GitHubError(422, 'Name already exists on this account');
      return { repository: describeRepository(requestsOf(repository)) };
    },
    async createPullRequest({
      input,
    }: Input<Record<'repositoryId' | 'headRefName' | 'baseRefName' | 'title' | 'body', string>>) {
      // Ids have the form "R_100". A renamed repository is in the map under both names, but both
      // entries are the same object, so the first match will do.
      const requests = [...github.repositories.values()]
        .map((repository) => requestsOf(repository))
        .find(({ repository }) => `R_${repository.id}` === input.repositoryId);
      if (!requests) throw new GitHubError(404, 'Could not resolve to a node.');
      const { headRefName: head, baseRefName: base, title, body } = input;
      return answer({ requests, pr: await requests.create(user, { head, base, title, body }) });
    },
    async mergePullRequest({ input }: Input<{ pullRequestId: string; expectedHeadOid?: string }>) {
      const found = pullRequestOf(input.pullRequestId);
      // This must finish before `answer` runs, which reads `pr.merge` for the state and the merge
      // commit.
      await found.requests.merge(found.pr, user, input.expectedHeadOid);
      return answer(found);
    },
    convertPullRequestToDraft: setDraft(true),
    markPullRequestReadyForReview: setDraft(false),
  };
}

/**
 * Runs one query with a root made for this token, so that `viewer` and access follow the caller.
 * An invalid query is rejected before any resolver runs.
 */
export async function answerQuery(
  github: GitHub,
  token: Token,
  { query, variables }: { query: string; variables?: Record<string, unknown> },
) {
  const { data, errors } = await graphql({
    schema: await schema(),
    source: query,
    rootValue: rootFor(github, token),
    variableValues: variables,
  });
  if (!errors) return { data };
  // Fields that succeeded are returned along with the errors. Only a `GitHubError` with status 404
  // gets the type `NOT_FOUND`. Others, such as the 422 for a taken name, carry just the message
  // and path.
  return {
    data,
    errors: errors.map(({ message, path, originalError }) => ({
      message,
      path,
      ...(originalError instanceof GitHubError &&
        originalError.status === 404 && { type: 'NOT_FOUND' }),
    })),
  };
}
