/*
 * Checks signing in and out, the handling of tokens, and how the application copes with an
 * unreachable cloud service or a sudden end of its process. The application talks to a recorder,
 * which passes requests on to the test cloud, so tests can look at the traffic, hold back a
 * request or answer it themselves. The steps that a user would take in the browser are done by the
 * test cloud with the address that the application has opened. Many tests stop and resume the
 * application, which keeps its data folder in between.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SETTING } from '../base/common/setting-names';
import { findAccessibilityProblems } from './accessibility-problems';
import { TestApplication, TestCloud } from './application-fixture';
import { eventually, WAIT } from './eventually';
import { RequestRecorder } from './request-recorder';
import { chooseInAccountMenu } from './sidebar-steps';
import { createCloudClient } from './signed-in-window';

let cloud: TestCloud;
let recorder: RequestRecorder;
let application: TestApplication;

// Each part needs the previous one: the recorder needs the address of the cloud, and the
// application needs the address of the recorder and the key file.
beforeEach(async () => {
  cloud = await TestCloud.start();
  recorder = await RequestRecorder.start(cloud.address);
  const env = { [SETTING.cloudKeyFile]: cloud.keyFile };
  application = await TestApplication.start(recorder.address, env);
});

// Stops the parts in the reverse order, so that the application doesn't outlive the services it
// uses.
afterEach(async () => {
  await application.remove();
  recorder.stop();
  await cloud.stop();
});

async function signIn(profile: 'host' | 'collaborator'): Promise<Page> {
  const page = await application.page();
  await page.getByRole('button', { name: 'Continue with GitHub' }).click();
  await cloud.signInAt(await application.openedAddress(), profile);
  await expectUser(page, profile);
  return page;
}

/**
 * Compares the whole text but ignores case: "Host" matches the profile "host", while "Hosted"
 * doesn't.
 */
const expectUser = (page: Page, profile: string) =>
  page
    .getByRole('complementary')
    .getByText(new RegExp(`^${profile}$`, 'i'))
    .waitFor(WAIT);

async function signOut(page: Page): Promise<void> {
  await chooseInAccountMenu(page, 'Logout');
  await page.getByRole('heading', { name: 'Login to your account' }).waitFor(WAIT);
}

/** Returns all refresh tokens that the cloud service has issued so far. */
function refreshTokens(): string[] {
  // Tokens are issued when a sign-in is completed and at each renewal. They are returned in the
  // order of the recorded requests, so the last one is the newest. Answers at these two paths have
  // to be JSON, or parsing them throws.
  return recorder.requests.flatMap(({ path, answer }) =>
    ['/auth/session/exchange', '/auth/refresh'].includes(path)
      ? [JSON.parse(answer).refresh_token as string]
      : [],
  );
}

/**
 * Joins the contents of the files into one text, so that callers can check all of them with a
 * single comparison.
 */
async function storedSecrets(): Promise<string> {
  const folder = join(application.userDataFolder, 'secrets');
  // Doesn't count the files with GitHub credentials: they are kept after signing out, for the next sign-in.
  const names = (await readdir(folder)).filter((name) => !name.startsWith('github-'));
  return (await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')))).join('');
}

/**
 * Returns the paths of the files that contain at least one of the texts. An empty list of texts
 * matches no file, so a caller that expects no result must make sure that it passes some.
 */
async function filesWith(texts: string[]): Promise<string[]> {
  const files = [...(await application.files())];
  return files
    .filter(([, content]) => texts.some((text) => content.includes(text)))
    .map(([path]) => path);
}

/**
 * Loads the window's HTTP client into the page, so that the caller can send requests that the user interface itself
 * never sends.
 */
async function loadClient(page: Page): Promise<void> {
  // Bundles the client in memory, without writing a file. The format wraps it into a function
  // whose result is stored in a variable called "serviceClient".
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, '../app/renderer/services/session/api-fetch.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'serviceClient',
  });
  // Puts the client on the global object, where later scripts can find it. It is lost when the
  // page is loaded again, for example after a restart.
  await page.evaluate(`${outputFiles[0]?.text}; globalThis.serviceClient = serviceClient;`);
  // Sends a first request, so that the client finds out which account is signed in.
  await ask(page, '/auth/me');
}

/**
 * Writes the arguments into the script as JSON, so the options can hold only plain data. The
 * promise is rejected if the request fails in the page.
 */
function ask<Answer>(page: Page, path: string, options = {}): Promise<Answer> {
  return page.evaluate(
    `serviceClient.apiJson(${JSON.stringify(path)}, ${JSON.stringify(options)})`,
  );
}

it('signing in works with the keyboard, and the page has no accessibility problem in either theme', async () => {
  const page = await application.page();
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.getByRole('button', { name: 'Continue with Google' }).waitFor(WAIT);
  for (const theme of ['light', 'dark']) {
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    expect(await findAccessibilityProblems(page)).toEqual([]);
  }
  // A single Tab has to reach a button for signing in, because the Enter after it must open the
  // address that is used next.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await cloud.signInAt(await application.openedAddress(), '');
  await page.getByRole('alert').getByText('Sign-in was canceled.').waitFor(WAIT);
  // The focus hasn't moved.
  await page.keyboard.press('Enter');
  await cloud.signInAt(await application.openedAddress(), 'host');
  await expectUser(page, 'host');
});

describe('a signed-in user', () => {
  it('stays signed in after a restart, with a token that neither the page nor a file reveals', async () => {
    await signIn('host');
    await application.stop();
    // Simulates an earlier version, which let the browser cache responses of the cloud service.
    const oldCache = join(application.userDataFolder, 'window/Default/Cache/Cache_Data');
    await mkdir(oldCache, { recursive: true });
    await writeFile(join(oldCache, 'f_000001'), 'An old prompt');
    await application.resume();
    const page = await application.page();
    await expectUser(page, 'host');
    await eventually(async () => expect(await filesWith(['An old prompt'])).toEqual([]));
    // Signing in issued the first token and the restart must bring another. Waiting for it makes
    // sure that the checks below cover both the old and the new one.
    await vi.waitFor(() => expect(refreshTokens().length).toBeGreaterThan(1), WAIT);

    const tokens = refreshTokens();
    // Collects what a script in the page could get hold of: the answers of the session functions,
    // both storages, the cookies and the displayed document.
    const told = await page.evaluate<string>(`(async () => {
      const { auth } = DesktopBridge;
      const answers = await Promise.all([
        auth.getSession(), auth.bootstrapSession(), auth.acquireAccessToken(), auth.retrySession(),
      ]);
      const stored = [{ ...localStorage }, { ...sessionStorage }, document.cookie];
      return JSON.stringify([answers, stored, document.documentElement.outerHTML]);
    })()`);
    // Proves that the bridge has really answered. Without this, the checks for missing tokens
    // would also pass on empty answers.
    expect(told).toContain('accessToken');
    // Reads the tokens again, in case another one was issued while the page was being examined.
    // Checking a token twice does no harm.
    for (const token of [...tokens, ...refreshTokens()]) {
      expect(told).not.toContain(token);
      expect(application.output).not.toContain(token);
    }
    expect(await filesWith(refreshTokens())).toEqual([]);
  });

  it('can continue after the access token has expired', async () => {
    const page = await signIn('host');
    await loadClient(page);
    expect(await ask(page, '/projects')).toEqual([]);
    const refusals = () => recorder.requests.filter(({ status }) => status === 401);
    // Holds back the renewal until three requests have been refused, and then lets it through by
    // returning null. Otherwise a quick renewal could give a later request the new token, and the
    // test wouldn't show that several refused requests share one renewal.
    recorder.intercept = (path) => {
      if (path !== '/auth/refresh') return null;
      return eventually(() => {
        expect(refusals().length).toBeGreaterThanOrEqual(3);
        return null;
      });
    };
    await cloud.addFault({ kind: 'expire-tokens' });
    const answers = await Promise.all(
      ['/projects', '/chat/conversations', '/auth/me/preferences'].map((path) => ask(page, path)),
    );
    expect(answers).toHaveLength(3);
    expect(refusals().length).toBeGreaterThanOrEqual(3);
    // Three refusals must lead to one renewal, not to three.
    expect(recorder.at('/auth/refresh')).toHaveLength(1);
  });

  it('leaves no private data behind after signing out', async () => {
    // Hides the function of the same name above. This client takes the method first and doesn't
    // need a page, so the project exists before the user signs in.
    const ask = await createCloudClient(cloud);
    await ask('POST', '/projects', { name: 'Moon shot' });
    const page = await signIn('host');
    await page.getByText('Moon shot').first().waitFor(WAIT);
    // Makes sure that something was stored at all, as the check after signing out would prove
    // nothing otherwise.
    expect(await storedSecrets()).toContain('sealed:');
    await signOut(page);
    await expect.poll(storedSecrets, WAIT).toBe('');
    const holders = await filesWith(['Moon shot']);
    expect(holders.filter((path) => path.includes('Cache_Data'))).toEqual([]);
    // Sends the newest token straight to the cloud service, past the application and the recorder.
    // The refusal shows that the service no longer accepts it, and not just that the application
    // has forgotten it.
    const refused = await fetch(`${cloud.address}/auth/refresh`, {
      method: 'POST',
      body: JSON.stringify({ refresh_token: refreshTokens().at(-1) }),
    });
    expect(refused.status).toBe(401);
  });
});

it("a request that was sent before the user switched accounts isn't retried with the credentials of the new account", async () => {
  const page = await signIn('host');
  await loadClient(page);
  const { user: host } = await ask<{ user: { id: string } }>(page, '/auth/me');
  let refuse = () => {};
  // The function passed to the promise runs at once, so "refuse" already has its real effect when
  // the code below uses it.
  const refusal = new Promise<{ status: number }>((resolve) => {
    refuse = () => resolve({ status: 401 });
  });
  const held = vi.fn();
  // Returning null lets a request pass. For the one request that creates a chat, it returns a
  // promise instead, which delays the answer until the test decides to refuse it.
  recorder.intercept = (path, method) => {
    if (path !== '/chat/conversations' || method !== 'POST') return null;
    held();
    return refusal;
  };
  // Turns a failure into text right away. The request fails long before its result is awaited, and
  // would otherwise count as an unhandled rejection.
  const creating = ask(page, '/chat/conversations', { method: 'POST', body: '{}' }).catch(String);
  // The request must have been sent with the first account before that account signs out.
  await vi.waitFor(() => expect(held).toHaveBeenCalled(), WAIT);

  await signOut(page);
  // Remembers how many requests there were before the switch, so that the later ones can be
  // checked separately.
  const switchedAt = recorder.callers.length;
  await signIn('collaborator');
  // Refuses the request only when the second account is signed in, which is when a retry would use
  // the wrong credentials.
  refuse();
  expect(await creating).toContain('HTTP 401');

  const sent = recorder.at('/chat/conversations').filter(({ method }) => method === 'POST');
  // A list with exactly one entry shows both that the request came from the first account and that
  // it wasn't repeated.
  expect(sent.map(({ account }) => account)).toEqual([host.id]);
  expect(recorder.callers.slice(switchedAt)).not.toContain(host.id);
});

describe('without the cloud service, the application', () => {
  it('reports the problem, and opens as soon as the service is available again', async () => {
    await signIn('host');
    await application.stop();
    await cloud.interrupt();

    // Starts the application without the cloud service. A user who has signed in before must still see their name.
    await application.resume();
    await expectUser(await application.page(), 'host');
    await application.stop();

    const secrets = join(application.userDataFolder, 'secrets');
    // Removes the saved profile but leaves the other secrets. The application then has no name to
    // show without the service, but can still get in without a new sign-in once the service is
    // back.
    for (const name of await readdir(secrets)) {
      if (name.startsWith('desktop-profile')) await rm(join(secrets, name));
    }
    await application.resume();
    const page = await application.page();
    await page.getByRole('heading', { name: 'Can’t reach the cloud service' }).waitFor(WAIT);
    await cloud.resume();
    await expectUser(page, 'host');
  });

  it("displays the data saved on this computer, but can't sign the user out", async () => {
    const page = await signIn('host');
    await loadClient(page);
    const chat = await ask<{ id: string }>(page, '/chat/conversations', {
      method: 'POST',
      body: '{}',
    });
    const saved = await ask(page, '/chat/conversations?limit=7');
    // Makes sure that the saved answer contains the new chat, so that the comparison below can't
    // succeed with an empty list.
    expect(JSON.stringify(saved)).toContain(chat.id);
    await cloud.interrupt();
    // Repeats this until the page can read the saved chats, because saving them to a slow disk takes a while.
    await eventually(async () =>
      expect(await ask(page, '/chat/conversations?limit=7')).toEqual(saved),
    );
    // This request has to fail, which confirms that the service is really out of reach and that
    // the chats came from the saved data.
    await expect(ask(page, '/auth/me')).rejects.toThrow('Failed to fetch');
    // Tries to sign out while the cloud service can't be reached. The user stays signed in until the service has
    // confirmed the sign-out.
    await chooseInAccountMenu(page, 'Logout');
    await page.getByText('The cloud service cannot be reached.').waitFor(WAIT);
    await page.keyboard.press('Enter');
    await cloud.resume();
    await signOut(page);
  });

  it('offers to sign in as soon as the service is available again', async () => {
    await application.stop();
    await cloud.interrupt();
    await application.resume();
    const page = await application.page();
    await page.getByText('Could not reach the auth backend').waitFor(WAIT);
    await cloud.resume();
    // Presses the button for signing in, so it succeeds only if the page has moved on from the
    // error by itself.
    await signIn('host');
  });
});

it('the user stays signed in if the application is killed at any time while it stores a new token', async () => {
  await signIn('host');
  await application.stop();
  // Kills the application 0, 2, 4 and up to 22 milliseconds after the renewal was answered, to hit
  // different moments of storing the new token.
  for (let round = 0; round < 12; round++) {
    // Starts listening before the application is resumed, so that the answer can't be missed. Each
    // round replaces the listener of the previous one.
    const renewed = new Promise<void>((resolve) => {
      recorder.onAnswer = ({ path }) => path === '/auth/refresh' && resolve();
    });
    await application.resume();
    await renewed;
    await delay(round * 2);
    await application.kill();
  }
  await application.resume();
  const page = await application.page();
  await expectUser(page, 'host');
  // Twelve rounds and the last start make thirteen renewals. All must have succeeded, which means
  // that each start found a token that the service still accepted.
  await vi.waitFor(() => expect(recorder.at('/auth/refresh')).toHaveLength(13), WAIT);
  expect(recorder.at('/auth/refresh').map(({ status }) => status)).toEqual(Array(13).fill(200));
  await signOut(page);
  await expect.poll(storedSecrets, WAIT).toBe('');
});
