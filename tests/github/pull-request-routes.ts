/*
 * Answers the part of GitHub's REST API that concerns pull requests, comments and branches. For
 * each request, a middleware finds the repository in the path and stores a PullRequests object in
 * the context; the handlers call that object and turn the results into REST-style JSON. Lasting
 * state is in the shared GitHub object, so a change made by one request is seen by the next.
 * Whatever mounts these routes must have put the token into the context first.
 */
import { Hono, type MiddlewareHandler } from 'hono';
import type { GitHub, Token, User } from './github';
import { idOf } from './graphql';
import { GitHubError, type PullRequest, PullRequests } from './pull-requests';

const PATCH = ['format-patch', '--stdout'];

const describeUser = ({ id, login }: User) => ({ id, login, type: 'User' });

/** Returns a pull request in the format of GitHub's REST API. */
async function describe(requests: PullRequests, pr: PullRequest) {
  // For a closed pull request the merge isn't tried, so mergeable is null and mergeable_state
  // "unknown". For an open one, a conflict gives "dirty", and otherwise the policy's state is
  // reported in lower case.
  const { repository } = requests;
  const url = `https://github.com/${repository.full_name}/pull/${pr.number}`;
  const isOpen = pr.state === 'open';
  const mergeable = isOpen ? await requests.isMergeable(pr) : null;
  // Describes one end of the pull request. The head's commit comes from headOf, which still has an
  // answer after the branch was deleted.
  const side = async (ref: string, sha: Promise<string>) => ({
    ref,
    sha: await sha,
    repo: { id: repository.id, full_name: repository.full_name },
  });
  return {
    number: pr.number,
    node_id: idOf(pr),
    html_url: url,
    title: pr.title,
    body: pr.body,
    draft: pr.draft,
    user: describeUser(pr.author),
    auto_merge: null,
    state: isOpen ? 'open' : 'closed',
    merged: pr.merge !== undefined,
    merged_at: pr.merge?.at ?? null,
    merged_by: pr.merge ? describeUser(pr.merge.by) : null,
    merge_commit_sha: pr.merge?.commit ?? null,
    mergeable,
    mergeable_state:
      mergeable === null
        ? 'unknown'
        : mergeable
          ? requests.github.policy.state.toLowerCase()
          : 'dirty',
    head: await side(pr.head, requests.headOf(pr)),
    base: await side(pr.base, requests.shaOf(pr.base)),
  };
}

type Environment = { Variables: { token: Token; requests: PullRequests } };

/** Refuses requests about the protection of branches in private repositories, as GitHub does for free accounts. */
const requirePublicRepository: MiddlewareHandler<Environment> = async (c, next) => {
  // Without a call of next, the route's own handler doesn't run.
  if (c.get('requests').repository.visibility === 'public') return next();
  const message = 'Upgrade to GitHub Pro or make this repository public to enable this feature.';
  return c.json({ message }, 403);
};

/** Creates the API routes of a repository for pull requests, comments and branches. */
export function pullRequestRoutes(github: GitHub) {
  const routes = new Hono<Environment>();
  // The methods of PullRequests report expected failures by throwing a GitHubError, so handlers
  // need no error handling of their own. Other errors are thrown again. The cast to 404 only
  // satisfies the types; the real status is sent.
  routes.onError((error, c) => {
    if (!(error instanceof GitHubError)) throw error;
    return c.json({ message: error.message }, error.status as 404);
  });
  routes.use(async (c, next) => {
    // For "/api/repos/ada/shop/pulls", the parts after removing "/api" are "", "repos", "ada",
    // "shop" and "pulls", so the first two are skipped.
    const [, , owner, name] = c.req.path.replace(/^\/api/, '').split('/');
    const repository = github.find(`${owner}/${name}`, c.get('token'));
    if (!repository) return c.json({ message: 'Not Found' }, 404);
    c.set('requests', new PullRequests(github, repository));
    await next();
  });
  // A number that can't be parsed becomes NaN, which equals no pull request's number and therefore
  // leads to status 404.
  const find = (requests: PullRequests, number: string) => requests.find(Number(number));

  routes.post('/pulls', async (c) => {
    const requests = c.get('requests');
    const pr = await requests.create(c.get('token').user, await c.req.json());
    return c.json(await describe(requests, pr), 201);
  });
  routes.get('/pulls/:number', async (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    // Takes the format from the end of the first media type: "application/vnd.github.diff;
    // charset=utf-8" gives "diff". Without such an ending, the answer is JSON.
    const [, format] = /\.(diff|patch)$/.exec(c.req.header('Accept')?.split(';')[0] ?? '') ?? [];
    if (!format) return c.json(await describe(requests, pr));
    const range = `${pr.base}...${await requests.headOf(pr)}`;
    return c.text(await requests.read(...(format === 'diff' ? ['diff'] : PATCH), range));
  });
  routes.patch('/pulls/:number', async (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    // Changes the stored object itself, so later requests see the new values. Fields that the
    // request doesn't mention keep theirs.
    Object.assign(pr, await c.req.json());
    return c.json(await describe(requests, pr));
  });
  routes.get('/pulls/:number/files', async (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    const range = `${pr.base}...${await requests.headOf(pr)}`;
    // Removes empty lines, because splitting an empty output gives one empty string, which would
    // otherwise be listed as a file.
    const lines = (await requests.read('diff', '--numstat', range)).split('\n').filter(Boolean);
    return c.json(
      lines.map((line) => {
        // A line such as "3, tab, 1, tab, a.txt" becomes 3 additions and 1 deletion in a.txt.
        const [added, deleted, filename] = line.split('\t');
        const counts = { additions: Number(added), deletions: Number(deleted) };
        return { filename, status: 'modified', ...counts };
      }),
    );
  });
  routes.put('/pulls/:number/merge', async (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    // The commit is optional. If it is given, the merge fails with status 409 unless it is still
    // the last commit of the head branch.
    const { sha } = await c.req.json();
    const commit = await requests.merge(pr, c.get('token').user, sha);
    return c.json({ sha: commit, merged: true });
  });

  const describeComment = (requests: PullRequests, pr: PullRequest, id: number) => {
    const { comment } = requests.findComment(id);
    const path = `/repos/${requests.repository.full_name}/issues/${pr.number}`;
    const user = describeUser(comment.author);
    return { id, body: comment.body, user, issue_url: github.apiUrl + path };
  };
  routes.get('/issues/:number/comments', (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    return c.json(pr.comments.map(({ id }) => describeComment(requests, pr, id)));
  });
  routes.post('/issues/:number/comments', async (c) => {
    const requests = c.get('requests');
    const pr = find(requests, c.req.param('number'));
    const { id } = requests.comment(pr, c.get('token').user, (await c.req.json()).body);
    return c.json(describeComment(requests, pr, id), 201);
  });
  routes.on(['GET', 'PATCH'], '/issues/comments/:id', async (c) => {
    const requests = c.get('requests');
    const { pr, comment } = requests.findComment(Number(c.req.param('id')));
    // Replaces the text in the stored comment before describeComment looks it up again, so the
    // answer already contains the new text.
    if (c.req.method === 'PATCH') comment.body = (await c.req.json()).body;
    return c.json(describeComment(requests, pr, comment.id));
  });

  routes.get('/branches/:branch', async (c) => {
    const name = c.req.param('branch');
    const sha = await c.get('requests').shaOf(name);
    return c.json({ name, protected: github.protectedBranches.has(name), commit: { sha } });
  });
  routes.get('/branches/:branch/protection', requirePublicRepository, (c) => {
    // An empty list still means that the branch is protected, just without required checks. Only a
    // branch missing from the map gets status 404.
    const contexts = github.protectedBranches.get(c.req.param('branch'));
    if (!contexts) return c.json({ message: 'Branch not protected' }, 404);
    const checks = contexts.map((context) => ({ context, app_id: null }));
    // Like GitHub, leaves out the settings that are turned off, such as required reviews.
    return c.json({
      ...(contexts.length > 0 && { required_status_checks: { strict: false, contexts, checks } }),
      enforce_admins: { enabled: true },
      allow_force_pushes: { enabled: false },
    });
  });
  routes.get('/collaborators/:login/permission', (c) => {
    const user = github.users.find(({ login }) => login === c.req.param('login'));
    if (!user) return c.json({ message: 'Not Found' }, 404);
    return c.json({ permission: 'admin', role_name: 'admin', user: describeUser(user) });
  });
  routes.get('/actions/runs', (c) => c.json({ total_count: 0, workflow_runs: [] }));
  routes.get('/rules/branches/:branch', requirePublicRepository, (c) => c.json([]));
  routes.get('/compare/:range', async (c) => {
    // For "abc...def", the status is "ahead" if the merge base equals "abc" as text, so the left
    // side must be a complete commit hash for this to match.
    const [from = '', to = ''] = c.req.param('range').split('...');
    const sha = await c.get('requests').read('merge-base', from, to);
    return c.json({ status: sha === from ? 'ahead' : 'diverged', merge_base_commit: { sha } });
  });
  return routes;
}
