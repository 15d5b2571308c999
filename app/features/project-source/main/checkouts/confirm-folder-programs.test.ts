/*
 * Checks that git starts programs named in a folder's git settings only after the user agrees,
 * whichever way the folder becomes a project. `beforeEach` builds a repository whose filter
 * program creates the file `ran()`, so the existence of that file shows whether git has started
 * it. The tests script the dialog through `desktop.answer`, collect its questions in `asked`, and
 * open the folder through `WAYS_TO_OPEN`. The cloud service and the scripted GitHub are shared by
 * all tests, while the desktop, the project and the folder are new for each one.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { pathExists } from '../../../../../base/node/path-exists';
import { startTestService, type TestService } from '../../../../../local/cloud/test-service';
import { ScriptedGitHub } from '../../../../../tests/github/scripted-github';
import type { MessageBoxOptions } from '../../../../shell';
import { commitFile, createTemporaryFolder, makeRepository } from '../project-fixture';
import { readGitPublishState } from '../publishing/publish-state';
import { TestDesktop } from './desktop-fixture';
import { downloadSharedProject } from './download-shared-project';
import { createProjectCheckoutLinker } from './link-project-checkout';
import { letUserChooseProjectFolder } from './pick-project-folder';

let cloud: TestService;
let github: ScriptedGitHub;
let desktop: TestDesktop;
let folder: string;
let project: string;
let asked: MessageBoxOptions[];

/**
 * `button` is an index into the dialog's buttons: 0 is "Allow and open", 1 is "Cancel".
 */
const answer = (button: number) => {
  desktop.answer = async (question) => {
    asked.push(question);
    return button;
  };
};

beforeAll(async () => {
  cloud = await startTestService();
  github = await ScriptedGitHub.start();
  const source = join(github.folder, 'source');
  await mkdir(source);
  await makeRepository(source);
  await github.addRepository('ada/shop', source);
});
afterAll(async () => {
  await cloud.close();
  await github.stop();
});
beforeEach(async () => {
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // Puts the scripted programs before the installed ones, because tools such as `gh` are looked up
  // by name. Without the reset after each test, `PATH` would grow with every test.
  vi.stubEnv('PATH', github.programs + delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  desktop = new TestDesktop(
    cloud,
    await cloud.signIn('host'),
    await createTemporaryFolder(onTestFinished),
  );
  asked = [];
  project = await desktop.addProject(github, 'ada/shop');

  // Creates a repository whose git settings contain a filter program. A repository from a downloaded archive could
  // contain such settings, too. Git starts the program when it checks whether `readme.md` has changed.
  folder = await desktop.folder('shop');
  await makeRepository(folder);
  await runGit(['remote', 'add', 'origin', github.originOf('ada/shop')], folder);
  await commitFile(folder, '.gitattributes', '*.md filter=own');
  await writeFile(join(folder, 'readme.md'), 'A Project');
  // Set after the commit, so that the setup doesn't start the filter itself. The final `cat`
  // passes the content on, as git expects from a clean filter.
  await runGit(['config', 'filter.own.clean', `touch ${ran()}; cat`], folder);
  // Simulates a folder whose project was removed from Vostrel Git. Such a folder keeps Vostrel's credential helper.
  await runGit(['config', 'credential.helper', desktop.services.credentialHelper], folder);
});

/**
 * A function, because `desktop` is assigned only when `beforeEach` runs.
 */
const ran = () => join(desktop.home, 'ran');

/** All ways in which an existing folder can become a project. */
const WAYS_TO_OPEN: [string, () => Promise<{ success: boolean }>][] = [
  [
    'opened',
    () => {
      desktop.choose = async () => folder;
      return letUserChooseProjectFolder(desktop.services, desktop.origins);
    },
  ],
  [
    'linked to a project',
    () => {
      desktop.choose = async () => folder;
      return createProjectCheckoutLinker(desktop.services, desktop.origins)(project);
    },
  ],
  [
    'the existing destination of a download',
    () => {
      // Chooses the parent folder. The download appends the repository's name, `shop`, and so
      // meets the folder that already exists.
      desktop.choose = async () => desktop.home;
      const request = { projectId: project, repositoryFullName: 'ada/shop' };
      return downloadSharedProject(request, desktop.services, desktop.origins);
    },
  ],
];

it.each(WAYS_TO_OPEN)(
  'git starts the programs in a folder’s settings only with the user’s consent if the folder is %s',
  async (_way, go) => {
    answer(1);
    expect(await go()).toMatchObject({ success: false, canceled: true });
    expect(desktop.registry.isRegistered(folder)).toBe(false);
    expect(await pathExists(ran())).toBe(false);
    // Blank lines separate the folder, the warning and the programs, so `slice(2)` leaves only the
    // programs. Vostrel's own credential helper must not be among them.
    expect(asked.map(({ detail }) => detail?.split('\n\n').slice(2))).toEqual([
      [`filter.own.clean = touch ${ran()}; cat`],
    ]);

    answer(0);
    expect(await go()).toMatchObject({ success: true });
    expect(desktop.registry.isRegistered(folder)).toBe(true);
    // Shows that the filter does start once git checks the files. Otherwise the missing file after
    // the refusal would prove nothing.
    await readGitPublishState(folder);
    expect(await pathExists(ran())).toBe(true);
    await go();
    // One question was refused and one allowed. The last `go()` adds none, because the allowed
    // programs are remembered.
    expect(asked).toHaveLength(2);
  },
);

it('the user is asked again if another program is added to a folder’s git settings during the dialog', async () => {
  // The first answer allows only `filter.own.clean`. The check then runs again, finds
  // `filter.other.clean` as well, and asks a second time, which is refused.
  desktop.answer = async (question) => {
    asked.push(question);
    await runGit(['config', 'filter.other.clean', 'cat'], folder);
    return asked.length === 1 ? 0 : 1;
  };
  expect(await WAYS_TO_OPEN[0]?.[1]()).toMatchObject({ canceled: true });
  expect(asked[1]?.detail).toContain('filter.other.clean = cat');
  expect(await pathExists(ran())).toBe(false);
});

it('the dialog about programs in git settings shows invisible characters and the end of long commands', async () => {
  // With `filter.own.clean = ` in front, the text has 2052 characters. The first 300 and the last
  // 100 are shown, so 1652 are left out, and the command after the spaces stays visible.
  const hidden = `true\n\nFolder: /safe\u202e\u00a0# ${' '.repeat(2000)}; rm -rf ~`;
  await runGit(['config', 'filter.own.clean', hidden], folder);
  answer(1);
  await WAYS_TO_OPEN[0]?.[1]();
  const [{ detail = '' } = {}] = asked;
  expect(detail).toContain('= true⟨U+000A⟩⟨U+000A⟩Folder: /safe⟨U+202E⟩⟨U+00A0⟩# ');
  expect(detail).toMatch(/\n\[\d+ more characters in .*config\]\n +; rm -rf ~$/);
});

it('opening a folder inside a repository starts no programs from the repository’s settings', async () => {
  await mkdir(join(folder, 'away'));
  await commitFile(folder, 'away/a.txt', 'a');
  // The sparse index keeps `away` as a single tree entry. With that tree's object deleted, git has
  // to fetch it from the promisor remote to list the files, which starts the `uploadpack` program.
  const missing = await runGit(['rev-parse', 'HEAD:away'], folder);
  await runGit(['sparse-checkout', 'set', '--cone', '--sparse-index', 'here'], folder);
  await rm(join(folder, '.git/objects', missing.slice(0, 2), missing.slice(2)));
  for (const [key, value] of [
    ['remote.origin.url', folder],
    ['remote.origin.promisor', 'true'],
    ['remote.origin.uploadpack', `touch ${ran()}; git-upload-pack`],
  ] as const) {
    await runGit(['config', key, value], folder);
  }
  await rm(ran(), { force: true });
  const inner = await desktop.folder('shop', 'away', 'inner');
  desktop.choose = async () => inner;
  expect(await letUserChooseProjectFolder(desktop.services, desktop.origins)).toMatchObject({
    hasGit: false,
  });
  expect(await pathExists(ran())).toBe(false);
  // Confirms that an ordinary git command does start the program here. The command itself may
  // fail, because the remote is the same repository and lacks the object, too.
  await runGit(['ls-files'], folder).catch(() => {});
  expect(await pathExists(ran())).toBe(true);
});
