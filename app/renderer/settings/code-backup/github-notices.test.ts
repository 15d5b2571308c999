/*
 * Checks which notices, with which remedies, follow from a GitHub status. Each case changes a few
 * facts of a status in which everything works, so the expected notices come from those facts
 * alone.
 */
import { expect, it } from 'vitest';
import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';
import { getGitHubNotices } from './github-notices';

const cli = { installed: true, connected: true, login: 'ada' };
const app = { configured: true, connected: true, login: 'ada' };
const status: GitHubIntegrationStatus = {
  cli,
  app,
  pat: { connected: false },
  selected: 'app',
  projectCreation: { state: 'ready' },
  managedSourceAvailable: true,
  sourceProvider: 'vostrel',
};
/**
 * Contains " is signed in as @", the words by which the code recognizes differing accounts. Any
 * other reason gets the general title.
 */
const other = 'GitHub CLI is signed in as @grace, but the App as @ada.';
const lost = { configured: true, connected: false, error: 'Reconnect.' };
/**
 * Has the same message as the error in `lost`. That equality is what suppresses the second notice;
 * with different texts, two would be expected.
 */
const needsCredential = { state: 'credential_required', message: 'Reconnect.' } as const;

it.each<[string, Partial<GitHubIntegrationStatus>, [title: string, remedy?: string][]]>([
  ['nothing is missing', {}, []],
  [
    'only gh is signed in',
    { app: { configured: true, connected: false } },
    [['GitHub App is not connected', 'authorize']],
  ],
  ['there is no App to connect', { app: { configured: false, connected: false } }, []],
  [
    'the accounts differ',
    { cli: { ...cli, blockedReason: other } },
    [['GitHub accounts must match', 'accounts']],
  ],
  [
    'the account of gh can’t be verified',
    { cli: { ...cli, blockedReason: 'Could not verify it.' } },
    [['GitHub CLI needs attention', 'accounts']],
  ],
  [
    'the connection of the App is lost, without repeating its error',
    { app: { ...lost, recovery: 'reconnect' }, projectCreation: needsCredential },
    [['GitHub App needs attention', 'reconnect']],
  ],
  [
    'the service is unavailable',
    { app: { ...lost, recovery: 'retry' } },
    [['GitHub App needs attention', 'refresh']],
  ],
])('shows what to do when %s', (_case, facts, expected) => {
  // The merge is shallow: a case that changes `app` or `cli` replaces the whole object, which is
  // why some cases spread `cli` or `lost` again.
  const notices = getGitHubNotices({ ...status, ...facts });
  expect(notices.map(({ title, remedy }) => [title, remedy])).toEqual(expected);
});
