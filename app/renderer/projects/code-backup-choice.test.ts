/*
 * Checks how a GitHub status turns into the options for storing a new project's code. Each case
 * overrides a few fields of one ready, signed-in status and compares just the fields that it
 * names, so it can leave out the rest of the result.
 */
import { expect, it } from 'vitest';
import type { GitHubIntegrationStatus } from '../../features/project-source/contract/github';
import { getCodeBackupOptions } from './code-backup-choice';

const signedIn: GitHubIntegrationStatus = {
  cli: { installed: true, connected: true, login: 'ada' },
  app: { configured: false, connected: false },
  pat: { connected: false },
  selected: 'cli',
  projectCreation: { state: 'ready' },
  managedSourceAvailable: true,
  sourceProvider: 'vostrel',
};
/**
 * Carries its own message, which takes the place of the general hint to connect GitHub.
 */
const noIdentity = { state: 'git_identity_required', message: 'Who are you?' } as const;

it.each<[string, Partial<GitHubIntegrationStatus>, object]>([
  ['an account that is ready', {}, { usual: 'vostrel', account: 'ada', obstacle: null }],
  [
    'a user who isn’t signed in',
    { selected: null, projectCreation: { state: 'cli_required' }, sourceProvider: 'github' },
    { usual: 'github', obstacle: 'Connect GitHub in Settings > Code Backup first.' },
  ],
  ['a git without a user name', { projectCreation: noIdentity }, { obstacle: 'Who are you?' }],
])('tells whether a new project can be stored on GitHub with %s', (_case, facts, choice) => {
  expect(getCodeBackupOptions({ ...signedIn, ...facts })).toMatchObject(choice);
});
