/*
 * Checks that fsync settings are proposed only where the user has none, whether these come from
 * the repository's configuration or from the environment. Every case makes its own folder, which
 * also keeps the results apart, as they are cached by folder for a minute.
 */
import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { getFsyncSettingsNotSetByUser } from './flush-to-disk';
import { withGitSettings } from './git-settings';
import { runGit } from './run-git-fixture';

const COMMITTED = { key: 'core.fsync', value: 'committed' };
/**
 * Either method is accepted, as the choice is left to `getGitFsyncSettingsForFolder`.
 */
const METHOD = { key: 'core.fsyncMethod', value: expect.stringMatching(/^(?:batch|fsync)$/) };

it.each([
  { userSettings: [], expected: [COMMITTED, METHOD] },
  { userSettings: ['core.fsync', 'none'], expected: [METHOD] },
  { userSettings: ['core.fsyncMethod', 'writeout-only'], expected: [COMMITTED] },
])(
  'getFsyncSettingsNotSetByUser returns only the fsync settings that the user’s git configuration doesn’t contain ($userSettings)',
  async ({ userSettings, expected }) => {
    const folder = await realpath(await mkdtemp(join(tmpdir(), 'disk-')));
    onTestFinished(() => removeFolderWithRetries(folder));
    await runGit(['init', '-q', folder], tmpdir());
    if (userSettings.length > 0) await runGit(['-C', folder, 'config', ...userSettings], tmpdir());
    expect(await getFsyncSettingsNotSetByUser(folder, 'git')).toEqual(expected);
    // Settings in the environment are looked at before the cache, so the result is empty although
    // the call above has just cached one for this folder.
    const ofCommand = withGitSettings({}, [{ key: 'core.fsync', value: 'none' }]);
    expect(await getFsyncSettingsNotSetByUser(folder, 'git', ofCommand)).toEqual([]);
  },
);
