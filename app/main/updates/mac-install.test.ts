/*
 * Runs the real install script in `/bin/bash` on plain-file bundles and simulated tools in a
 * temporary folder, and checks what it leaves on disk. Each test gets its own `mac` folder and
 * journal store from `beforeEach`. `install` packs a bundle, lets `startMacUpdateInstall` write
 * the journal and the script, then releases the script and reads the journal afterwards. The tests
 * at the end call the journal, clean-up and bundle path functions directly.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { APPLICATION_ID, type BundleFacts, MacFolder } from './mac-application-fixture';
import {
  defaultResolveMacAppBundlePath,
  pruneOrphanMacInstallDirs,
  startMacUpdateInstall,
} from './mac-install';
import {
  createFileAppUpdateJournalStore,
  createMacUpdateJournal,
  getUpdatesFolder,
  isMacInstallInProgress,
  type UpdateJournalStore,
} from './update-journal';

let mac: MacFolder;
let journalStore: UpdateJournalStore;
beforeEach(async () => {
  mac = await MacFolder.create();
  journalStore = createFileAppUpdateJournalStore(mac.folder);
});
afterEach(() => mac.remove());

/**
 * Installs an update, and waits until the install script has ended. Returns the journal, in which the script has
 * recorded the result.
 */
async function install(facts: BundleFacts, targetVersion = facts.version) {
  // The script gets the ID of a process that has already exited, so it has no running application
  // to wait for.
  const application = spawn('true');
  await once(application, 'exit');
  let begin = () => {};
  let ended: Promise<unknown> | undefined;
  const start = await startMacUpdateInstall({
    targetVersion,
    artifactPath: await mac.archive(facts),
    appBundlePath: mac.installed,
    applicationId: APPLICATION_ID,
    parentPid: application.pid ?? 0,
    attempt: 1,
    workFolder: getUpdatesFolder(mac.folder),
    journalStore,
    toolFolders: mac.toolFolders,
    spawnInstallHelper(script) {
      // Holds the script back at `read` until `begin` sends a line. `startMacUpdateInstall` writes
      // the journal again after this call, to add `helperPid`, and could otherwise overwrite the
      // result that the script has recorded. `exec` keeps the process ID, so the recorded ID stays
      // valid.
      const helper = spawn('/bin/bash', ['-c', 'read -r; exec /bin/bash "$0"', script]);
      begin = () => helper.stdin.end('\n');
      ended = once(helper, 'close');
      return helper;
    },
  });
  expect(start).toEqual({ success: true });
  begin();
  await ended;
  return journalStore.read();
}

it('the install script replaces the old application and opens the new one', async () => {
  // The space and the slash are replaced in file names, so the backup is named after
  // `1.3.0_beta_1`, while the bundle keeps the original version text.
  const journal = await install({ version: '1.3.0 beta/1' });
  expect(await mac.version()).toBe('1.3.0 beta/1');
  expect(await mac.opened()).toBe('1.3.0 beta/1');
  expect(journal).toMatchObject({ phase: 'installed', appBundlePath: mac.installed, error: '' });
  const backup = expect.stringMatching(/^Vostrel\.app\.update-backup-1\.3\.0_beta_1-\d+-\d+$/);
  expect(await mac.applications()).toEqual(['Vostrel.app', backup]);
  expect(await readdir(getUpdatesFolder(mac.folder))).toEqual(['mac-update-journal.json']);
});

// Without a target, `install` expects the bundle's own version, so only the second row has a
// mismatch (1.3.0 against 1.4.0). `Other` is missing because the fixture creates the program file
// as `Vostrel` in any case. The simulated `codesign` refuses `nobody` outright, whereas `somebody
// else` passes its plain check but not the requirement `signed by us`.
it.each<[Partial<BundleFacts>, string | undefined, string]>([
  [{ id: 'org.other' }, undefined, 'The update bundle identity did not match Vostrel.'],
  [{}, '1.4.0', 'The update bundle version did not match the downloaded version.'],
  [{ executable: 'Other' }, undefined, 'The update bundle executable was missing.'],
  [{ signer: 'nobody' }, undefined, 'The update bundle signature could not be verified.'],
  [{ signer: 'somebody else' }, undefined, 'The update bundle signature could not be verified.'],
])(
  'the install script rejects a bundle with %j if the expected version is %s',
  async (facts, target, error) => {
    const journal = await install({ version: '1.3.0', ...facts }, target);
    expect(journal).toMatchObject({ phase: 'failed', error });
    expect(await mac.version()).toBe('1.2.0');
    expect(await mac.opened()).toBe('1.2.0');
    expect(await mac.applications()).toEqual(['Vostrel.app']);
  },
);

it('the install script opens the old application again if the disk is full', async () => {
  // `$PPID` in the simulated `ditto` is the process that called it, so the link lies where the
  // script writes its journal draft. On Linux, writing to `/dev/full` fails as on a full disk.
  const draft = '"$(dirname "$0")/../updates/mac-update-journal.json.tmp-$PPID"';
  await mac.addTool('ditto', `ln -s /dev/full ${draft}; exit 1`);
  const journal = await install({ version: '1.3.0' });
  expect(await mac.opened()).toBe('1.2.0');
  expect(journal?.targetVersion).toBe('1.3.0');
  expect(isMacInstallInProgress(journal, Date.now())).toBe(false);
  expect(await readdir(getUpdatesFolder(mac.folder))).toEqual(['mac-update-journal.json']);
});

it("an update is installed even if the process ID of the installation script can't be saved", async () => {
  const { write } = journalStore;
  // The first write has no `helperPid` and succeeds; the second fails. `startMacUpdateInstall`
  // only logs that, because the script is already running by then.
  journalStore.write = async (journal) => {
    if (journal.helperPid) throw new Error('The disk is full.');
    await write(journal);
  };
  expect(await install({ version: '1.3.0' })).toMatchObject({ phase: 'installed' });
});

it.each([
  ['TERM', 1],
  ['TERM', 2],
  ['TERM', 3],
  ['KILL', 1],
  ['KILL', 2],
])(
  'the installed application stays intact if SIG%s stops the update script after step %i',
  async (signal, step) => {
    // Completes the real move first, then signals the calling script if this was move number
    // `step`. Later moves go through untouched. SIGKILL can't be handled, so in those rows the
    // folder must be intact without any clean-up by the script.
    await mac.addTool(
      'mv',
      `/bin/mv "$@" || exit 1
     echo >> "${'$'}(dirname "$0")/moves"
     [ "$(wc -l < "${'$'}(dirname "$0")/moves")" -ne ${step} ] || kill -${signal} $PPID`,
    );
    await install({ version: '1.3.0' });
    expect(await mac.version()).toBe(step < 3 ? '1.2.0' : '1.3.0');
    expect((await mac.applications()).filter((name) => name.includes('update-new'))).toEqual([]);
  },
);

describe('an update installation', () => {
  const MINUTE = 60_000;
  // `createMacUpdateJournal` leaves out falsy values, so 0 stands for an unknown ID, which has a
  // limit of 2 minutes. A live process gets 30 minutes. 2 ** 30 lies above the process IDs that
  // macOS and Linux hand out.
  it.each([
    ['the process ID of its script is unknown', 1.5, true, 0],
    ['the process ID of its script is unknown', 3, false, 0],
    ['its script is still running', 29, true, process.pid],
    ['its script is still running', 31, false, process.pid],
    ['its script has ended', 1, false, 2 ** 30],
  ])(
    'is considered to be still in progress (%s, started %d minutes ago): %s',
    async (_name, minutes, expected, helperPid) => {
      const helperScriptPath = join(mac.folder, 'install.sh');
      await writeFile(helperScriptPath, '');
      const journal = createMacUpdateJournal({
        phase: 'installing',
        targetVersion: '1',
        artifactPath: 'archive',
        attempt: 1,
        helperScriptPath,
        helperPid,
      });
      // `updatedAt` is set when the journal is created, so the test moves the clock forward
      // instead.
      expect(isMacInstallInProgress(journal, Date.now() + minutes * MINUTE)).toBe(expected);
    },
  );

  it('deletes the temporary files of earlier installations, but not those of the current installation', async () => {
    const folder = getUpdatesFolder(mac.folder);
    for (const name of ['mac-install-1', 'mac-install-2', 'archives']) {
      await mkdir(join(folder, name), { recursive: true });
    }
    // The staging path protects `mac-install-2`, in which it lies; `archives` stays because it
    // lacks the `mac-install-` prefix.
    const journal = createMacUpdateJournal({
      phase: 'installing',
      targetVersion: '1',
      artifactPath: 'archive',
      attempt: 1,
      stagingPath: join(folder, 'mac-install-2', 'staging'),
    });
    await pruneOrphanMacInstallDirs(mac.folder, journal);
    expect((await readdir(folder)).sort()).toEqual(['archives', 'mac-install-2']);
  });
});

// The last part that ends in `.app` counts, so a program in a nested bundle yields the inner
// bundle.
it.each([
  ['/Applications/Vostrel.app/Contents/MacOS/Vostrel', '/Applications/Vostrel.app'],
  ['/A.app/B.app/c', '/A.app/B.app'],
  ['/usr/bin/node', null],
])('the macOS application bundle that contains the program %s is %s', (executable, bundle) => {
  expect(defaultResolveMacAppBundlePath(executable)).toBe(bundle);
});
