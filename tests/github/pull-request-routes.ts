import { type Context, Hono } from 'hono';
import type { GitHub, Repository, Token, User } from './github';

export interface PullRequest {
  /** The repository's, in lower case. */
  repository: string;
  number: number;
  title: string;
  body: string;
  /** Names of branches. */
  head: string;
  base: string;
  state: 'open' | 'closed';
  draft: boolean;
  author: User;
  comments: { id: number; body: string; author: User }[];
}

/** The API's pull requests as records, over the real commits of their branches. */
export function pullRequestRoutes(github: GitHub): Hono<{ Variables: { token: Token } }> {
  const missing = (c: Context) => c.json({ message: 'Not Found' }, 404);
  const userOf = ({ id, login }: User) => ({ id, login, type: 'User' });
  const repositoryOf = (c: Context<{ Variables: { token: Token } }>): Repository | null =>
    github.find(`${c.req.param('owner')}/${c.req.param('name')}`, c.get('token'));
  const find = (c: Context<{ Variables: { token: Token } }>) => {
    const name = repositoryOf(c)?.full_name.toLowerCase();
    const number = Number(c.req.param('number'));
    return github.pullRequests.find((one) => one.repository === name && one.number === number);
  };

  async function describe(pr: PullRequest) {
    const { author, base, body, draft, head, number, repository, state, title } = pr;
    const side = async (ref: string) => ({
      ref,
      sha: await github.read(repository, 'rev-parse', `refs/heads/${ref}`),
      repo: { full_name: github.repositories.get(repository)?.full_name },
    });
    return {
      ...{ number, title, body, state, draft, merged: false, merged_at: null },
      html_url: `https://github.com/${repository}/pull/${number}`,
      ...{ user: userOf(author), head: await side(head), base: await side(base) },
    };
  }
  const comment = ({ id, body, author }: PullRequest['comments'][number]) => ({
    ...{ id, body, user: userOf(author) },
  });

  return new Hono<{ Variables: { token: Token } }>()
    .get('/repos/:owner/:name/pulls/:number', async (c) => {
      const pr = find(c);
      return pr ? c.json(await describe(pr)) : missing(c);
    })
    .get('/repos/:owner/:name/issues/:number/comments', (c) => {
      const pr = find(c);
      return pr ? c.json(pr.comments.map(comment)) : missing(c);
    })
    .post('/repos/:owner/:name/issues/:number/comments', async (c) => {
      const pr = find(c);
      if (!pr) return missing(c);
      const all = github.pullRequests.flatMap(({ comments }) => comments);
      const { body } = await c.req.json();
      const written = { id: 1000 + all.length, body, author: c.get('token').user };
      pr.comments.push(written);
      return c.json(comment(written), 201);
    })
    .patch('/repos/:owner/:name/issues/comments/:id', async (c) => {
      const name = repositoryOf(c)?.full_name.toLowerCase();
      const all = github.pullRequests.filter((pr) => pr.repository === name);
      const found = all
        .flatMap(({ comments }) => comments)
        .find(({ id }) => id === Number(c.req.param('id')));
      if (!found) return missing(c);
      found.body = (await c.req.json()).body;
      return c.json(comment(found));
    });
}
