/*
 * Answers the HTTP requests for signing in to the GitHub App and for the REST and GraphQL API. A
 * device code leads through `waiting` to a user code, whose state a test sets in `github.devices`.
 * Once that state is a user, `grant` stores an access token in `github.tokens`, where the API's
 * middleware looks it up. Handlers then read the token from the context to decide what the caller
 * may see.
 */
import { randomBytes } from 'node:crypto';
import { type Context, Hono } from 'hono';
import type { GitHub, Token, User } from './github';
import { answerQuery } from './graphql';
import { pullRequestRoutes } from './pull-request-routes';

const newToken = (prefix: string) => prefix + randomBytes(18).toString('hex');
const fieldsOf = async (c: Context) => new URLSearchParams(await c.req.text());

/** Creates the routes of GitHub's device flow, through which the user authorizes the GitHub App. */
export function loginRoutes(github: GitHub): Hono {
  // Maps each device code, which the application polls with, to the user code that is shown to the
  // user.
  const waiting = new Map<string, string>();
  const renewals = new Map<string, User>();

  function grant(user: User) {
    const tokens = { access_token: newToken('ghu_'), refresh_token: newToken('ghr_') };
    // A new grant replaces the user's earlier App tokens, so requests with them get a 401. Tokens
    // without `isApps`, such as those of `gh`, remain.
    for (const [text, token] of github.tokens) {
      if (token.isApps && token.user === user) github.tokens.delete(text);
    }
    github.tokens.set(tokens.access_token, { user, isApps: true });
    renewals.set(tokens.refresh_token, user);
    return { ...tokens, token_type: 'bearer', expires_in: github.secondsToLive };
  }

  return new Hono()
    .post('/login/device/code', async (c) => {
      const code = newToken('');
      const userCode = `ABCD-${1000 + waiting.size}`;
      waiting.set(code, userCode);
      github.devices.set(userCode, 'pending');
      return c.json({
        device_code: code,
        user_code: userCode,
        verification_uri: 'https://github.com/login/device',
        expires_in: 900,
        interval: 1,
      });
    })
    .post('/login/oauth/access_token', async (c) => {
      const fields = await fieldsOf(c);
      if (fields.get('grant_type') === 'refresh_token') {
        const token = fields.get('refresh_token') ?? '';
        const user = renewals.get(token);
        // A refresh token works once. It is removed before `grant` issues its successor, and a
        // second use gets `bad_refresh_token`.
        renewals.delete(token);
        return c.json(user ? grant(user) : { error: 'bad_refresh_token' });
      }
      const code = fields.get('device_code') ?? '';
      // An unknown device code, or one that was already used or denied, has no entry and therefore
      // counts as expired.
      const device = github.devices.get(waiting.get(code) ?? '') ?? 'expired';
      if (device === 'pending') return c.json({ error: 'authorization_pending' });
      // A pending code has returned above and can be polled again. Any other outcome is final, so
      // the code is forgotten.
      waiting.delete(code);
      if (device === 'denied') return c.json({ error: 'access_denied' });
      return c.json(device === 'expired' ? { error: 'expired_token' } : grant(device));
    });
}

/** Creates the routes of the API that `gh` and the application use. */
export function apiRoutes(github: GitHub): Hono<{ Variables: { token: Token } }> {
  const api = new Hono<{ Variables: { token: Token } }>();
  // This is registered before the routes, so it also guards the pull request routes that are
  // mounted at the end. Handlers can rely on `c.get('token')` being set.
  api.use(async (c, next) => {
    // The scheme isn't checked, so "token x" and "Bearer x" both work.
    const text = c.req.header('Authorization')?.split(' ')[1] ?? '';
    const token = github.tokens.get(text);
    if (!token) return c.json({ message: 'Bad credentials' }, 401);
    c.set('token', token);
    c.header('X-Oauth-Scopes', 'repo, workflow, read:org');
    await next();
  });
  const describe = (user: User) => ({ ...user, node_id: `U_${user.id}`, type: 'User' });

  api.get('/', (c) => c.json({}));
  api.get('/user', (c) => c.json(describe(c.get('token').user)));
  api.get('/users/:login', (c) => {
    const user = github.users.find(({ login }) => login === c.req.param('login'));
    return user ? c.json(describe(user)) : c.json({ message: 'Not Found' }, 404);
  });
  api.get('/repos/:owner/:name', (c) => {
    const { owner, name } = c.req.param();
    // A repository of another user, or one withheld from the App, looks the same as a missing one.
    const repository = github.find(`${owner}/${name}`, c.get('token'));
    if (!repository) return c.json({ message: 'Not Found' }, 404);
    // After a rename, the earlier name still finds the repository, but the response shows the
    // current name.
    const html_url = `https://github.com/${repository.full_name}`;
    return c.json({ ...repository, html_url, allow_squash_merge: github.policy.allowsSquash });
  });
  api.post('/user/repos', async (c) => {
    const { user } = c.get('token');
    const { name } = await c.req.json();
    const repository = await github.createRepository(`${user.login}/${name}`);
    if (repository) return c.json(repository, 201);
    const message = 'name already exists on this account';
    return c.json({ message: 'Repository creation failed.', errors: [{ message }] }, 422);
  });
  api.post('/graphql', async (c) => {
    return c.json(await answerQuery(github, c.get('token'), await c.req.json()));
  });
  return api.route('/repos/:owner/:name', pullRequestRoutes(github));
}
