/*
 * Checks how facts about the GitHub CLI, the App and a personal token combine into one status. The
 * cases cover the connection in use, what project creation still needs, when another account
 * blocks a connection, and how a broken App connection can be repaired. The last test covers the
 * check of the App's install address.
 */
import { expect, it } from 'vitest';
import { GitHubConnectionError } from '../github-backend-request';
import {
  createGitHubIntegrationStatus,
  type GitHubFacts,
  validateGitHubAppInstallUrl,
} from './describe-status';

const ada = { connected: true, login: 'ada', accountId: 7 };
const grace = { connected: true, login: 'grace', accountId: 8 };
const away = { configured: true, connected: false, state: 'disconnected' as const };
const app = { ...away, connected: true, state: 'connected' as const };
const asAda = { status: { ...app, github_login: 'ada', github_user_id: 7 } };
/**
 * This error code makes describeApp suggest reconnecting. Other errors lead to a retry.
 */
const reconnect = new GitHubConnectionError('GITHUB_CONNECTION_REQUIRED', 'Reconnect it.');

/**
 * Each override replaces a whole top-level entry, so a case that passes cli must also repeat
 * installed.
 */
const describe = (facts: Partial<GitHubFacts>) =>
  createGitHubIntegrationStatus({
    managedSourceAvailable: true,
    sourceProvider: 'vostrel',
    cli: { installed: true, ...ada },
    app: { status: away },
    pat: { connected: false },
    hasGitIdentity: true,
    record: { selected: 'cli' },
    ...facts,
  });

it.each<[string, Partial<GitHubFacts>, string | null, string]>([
  ['only gh is signed in', {}, 'cli', 'ready'],
  [
    'gh is signed in, but git has no author for commits',
    { hasGitIdentity: false },
    'cli',
    'git_identity_required',
  ],
  ['gh isn’t signed in', { cli: { installed: true, connected: false } }, null, 'cli_required'],
  [
    'the App is connected',
    { app: asAda, cli: { installed: false, connected: false } },
    'app',
    'ready',
  ],
  ['a token of the same account as gh', { pat: ada, record: { selected: 'pat' } }, 'pat', 'ready'],
  [
    'a token of another account than gh uses',
    { pat: grace, record: { selected: 'pat' } },
    'pat',
    'credential_required',
  ],
  [
    'the App was selected, but isn’t connected',
    { record: { selected: 'app' } },
    null,
    'credential_required',
  ],
  [
    'the App’s status can’t be read',
    { app: { error: reconnect, wasConfigured: true }, record: { selected: 'app' } },
    null,
    'credential_required',
  ],
])(
  'the GitHub status tells which connection is used, and what a new project needs: %s',
  (_, facts, selected, state) => {
    // The selected value is the connection in use, not the saved choice: with the App connected it
    // is "app", although the record still says "cli".
    expect(describe(facts)).toMatchObject({ selected, projectCreation: { state } });
  },
);

it('the GitHub status marks the GitHub CLI as blocked if it is signed in to a different account than the Vostrel GitHub App', () => {
  const status = describe({ app: asAda, cli: { installed: true, ...grace }, pat: ada });
  expect(status.cli.blockedReason).toContain('until both use @ada');
  // The token belongs to ada, as the App does, so only the CLI is blocked.
  expect(status.pat).not.toHaveProperty('blockedReason');
  // A failed check leaves no login to compare with the App's account, so the reason differs from
  // that for a known mismatch.
  const unsure = { installed: true, connected: false, verificationFailed: true as const };
  expect(describe({ app: asAda, cli: unsure }).cli.blockedReason).toContain('Could not verify');
});

it('the GitHub status says how a broken connection of the App can be repaired', () => {
  const broken = (facts: Partial<GitHubFacts>) => describe(facts).app;
  expect(broken({ app: { error: reconnect, wasConfigured: true } })).toMatchObject({
    configured: true,
    recovery: 'reconnect',
    error: 'Reconnect it.',
  });
  expect(broken({ app: { error: new Error('Away.'), wasConfigured: false } })).toMatchObject({
    recovery: 'retry',
  });
  // A credential still saved on this computer is enough to require migration, even though the
  // record selects the CLI.
  expect(
    broken({ record: { selected: 'cli', credential: { accessToken: 'sealed:x' } } }),
  ).toMatchObject({ migrationRequired: true, recovery: 'reconnect' });
  // Here only the reported state shows an earlier connection. With no saved credential and the App
  // not selected, nothing has to be migrated.
  expect(broken({ app: { status: { ...away, state: 'reconnect_required' } } })).toMatchObject({
    migrationRequired: false,
    recovery: 'reconnect',
  });
  // Without any sign of an earlier connection, the App is merely not connected, so neither an
  // error nor a recovery is given.
  expect(broken({})).toEqual({ configured: true, connected: false });
});

it('validateGitHubAppInstallUrl accepts only GitHub’s own page for installing an App', () => {
  const page = 'https://github.com/apps/vostrel/installations/new';
  expect(validateGitHubAppInstallUrl(page)).toBe(page);
  // The pattern must match the whole rest of the address, so a trailing slash or a query fails.
  // The changed host fails the prefix check, and null isn't text.
  for (const other of [`${page}/`, `${page}?a`, page.replace('.com', '.com.evil'), null]) {
    expect(validateGitHubAppInstallUrl(other)).toBeNull();
  }
});
