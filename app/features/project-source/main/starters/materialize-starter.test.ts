/*
 * Runs the starter download and the foundation installer with real git repositories and temporary
 * folders. The templates are packed once, and the resulting folder serves as the clone base for
 * all downloads. Each test then works in a new `folder` of its own. The rejection test adds
 * commits and a tag to the shared packed repository, but it moves no branch there and swaps the
 * pinned revision only in a copy of the foundation.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
// @ts-expect-error: a script of the build, which has no types.
import { packProjectTemplates } from '../../../../../scripts/pack-starters.mjs';
import { createTemporaryFolder } from '../project-fixture';
import { inspectTarget, installStarterFoundation } from './install-starter-foundation';
import { createStarterSource } from './materialize-starter';
import type { StarterFoundation } from './starter-foundation';
import type { TemplateStarter } from './starter-source';

let packed: string;
let foundation: StarterFoundation;
/**
 * Collects the clean-up functions of all tests. They run together after the last test, so the
 * folders of earlier tests remain until then.
 */
const ends: (() => Promise<void>)[] = [];

beforeAll(async () => {
  packed = await createTemporaryFolder((end) => ends.push(end));
  foundation = await packProjectTemplates('git', packed);
});
afterAll(() => Promise.all(ends.map((end) => end())));

let folder: string;
beforeEach(async () => {
  folder = await createTemporaryFolder((end) => ends.push(end));
});

const read = (path: string) => readFile(join(folder, path), 'utf8');

describe('a starter (project template)', () => {
  // The second value is the prefix for `components/` and `lib/`. With `frontend/src/`, the
  // utilities are expected at `frontend/src/lib/utils.ts`; an empty prefix means the top of the
  // project.
  it.each<[TemplateStarter, string, string]>([
    ['nextjs', '', 'app/globals.css'],
    ['vite-fastapi', 'frontend/src/', 'frontend/src/globals.css'],
  ])(
    'contains its pinned files, the components and an unchanged copy of these: %s',
    async (name, root, sheet) => {
      await createStarterSource(packed, async () => foundation)(name, folder);
      const top = await readdir(folder);
      expect(top).toEqual(expect.arrayContaining(['AGENTS.md', '.gitignore', 'pnpm-lock.yaml']));
      expect(top).not.toContain('.git');
      // The exact number of entries, so adding or removing a component requires a change here.
      expect(await readdir(join(folder, root, 'components/ui'))).toHaveLength(21);

      const staged = '.vostrel/foundations/shadcn/1.0.0';
      // The staged copy must contain the chosen starter's own files, but not those of another
      // starter.
      expect(await readdir(join(folder, staged, 'starters'))).toEqual([name]);
      expect(await read(`${root}lib/utils.ts`)).toBe(await read(`${staged}/lib/utils.ts`));
      const styles = await read(sheet);
      // The expected order is base, then tokens, with one newline between them. The hash below is
      // calculated from the stylesheet as read back from disk, so it also covers what was really
      // written.
      expect(styles).toBe(
        `${await read(`${staged}/base.css`)}\n${await read(`${staged}/tokens.css`)}`,
      );
      expect(JSON.parse(await read('.vostrel/foundation.json'))).toEqual({
        schema_version: 1,
        foundation_id: 'shadcn',
        foundation_version: '1.0.0',
        status: 'ready',
        profile: name,
        theme: { accent: '#2563eb', mood: 'neutral' },
        theme_pending: true,
        css_seed_sha256: createHash('sha256').update(styles).digest('hex'),
        adjustments: [],
        foundation_exception: null,
      });
    },
  );

  it("is rejected if its commit isn't the expected one, or if it contains symbolic links", async () => {
    const repository = join(packed, 'vostrelhq/starter-nextjs.git');
    // Adds a commit without a parent to the packed repository and returns its ID. `commit-tree`
    // creates only the commit object, so no branch has to move.
    const commitWith = async (prepare: (work: string) => Promise<void>) => {
      const work = await createTemporaryFolder((end) => ends.push(end));
      const git = (...args: string[]) =>
        runGit(['--git-dir', repository, '--work-tree', work, ...args], work);
      // Begins with an empty index, so that the tree contains just the files that `prepare`
      // writes.
      await git('read-tree', '--empty');
      await prepare(work);
      await git('add', '-A');
      // Passed on the command line, so that the commit doesn't depend on the git identity set up
      // on the computer.
      const author = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
      return git(...author, 'commit-tree', '-m', 'Other', await git('write-tree'));
    };
    // Keeps the real foundation except for the pinned revision, which decides the commit that is
    // fetched.
    const download = (revision: string) =>
      createStarterSource(packed, async () => ({
        ...foundation,
        revisions: { ...foundation.revisions, nextjs: revision },
      }))('nextjs', folder);

    const tag = await commitWith((work) => writeFile(join(work, 'a'), ''));
    execFileSync('git', [
      '--git-dir',
      repository,
      '-c',
      'user.name=A',
      '-c',
      'user.email=a@b',
      'tag',
      '-a',
      '-m',
      'x',
      'named',
      tag,
    ]);
    // This is the ID of the annotated tag object, not of the commit it points to. After the fetch,
    // `FETCH_HEAD^{commit}` resolves to the commit in `tag`, which differs from the requested
    // `named`, so the download is refused.
    const named = await runGit(['--git-dir', repository, 'rev-parse', 'named'], packed);
    await expect(download(named)).rejects.toThrow('returned an unexpected commit');
    // The failed download has left its repository in `folder`, so this call is refused before it
    // fetches anything. That is why the folder is removed and made again for each further case.
    await expect(download(tag)).rejects.toThrow('must be empty');
    await rm(folder, { recursive: true });

    await mkdir(folder);
    // The link's target doesn't have to exist, because the check looks at the type of the entry
    // and doesn't follow it.
    const linked = await commitWith((work) => symlink('readme', join(work, 'link')));
    await expect(download(linked)).rejects.toThrow('contains a symbolic link');
    await rm(folder, { recursive: true });

    await mkdir(folder);
    await expect(download('0'.repeat(40))).rejects.toThrow(
      'Could not download or verify the selected project starter.',
    );
  });
});

describe('adding the standard user interface components to a starter', () => {
  const install = () => installStarterFoundation(folder, 'nextjs', foundation);

  it("replaces the starter's configuration, but fails if the starter already contains the components", async () => {
    await writeFile(join(folder, 'package.json'), '{}');
    await install();
    expect(JSON.parse(await read('package.json')).scripts.dev).toBe('next dev');
    // The second run finds the files that the first one added, and these may not be replaced.
    await expect(install()).rejects.toThrow(
      /^Starter already has foundation files at .*; preserve them and review the starter pin$/,
    );
  });

  it('never writes through a link or outside the folder', async () => {
    // Even a link that stays within the project is refused. `real` must remain empty, which shows
    // that nothing was written through `app`.
    await mkdir(join(folder, 'real'));
    await symlink('real', join(folder, 'app'));
    await expect(install()).rejects.toThrow('is a link or has an invalid type: app/layout.tsx');
    expect(await readdir(join(folder, 'real'))).toEqual([]);
    // Covers an absolute path, a leading `..`, and a `..` between backslashes.
    for (const path of ['/etc/x', '../x', 'a\\..\\x']) {
      await expect(inspectTarget(folder, path)).rejects.toThrow('Unsafe starter foundation path');
    }
    // The root is checked before the plan, so the error is about the root and not about the `app`
    // link inside it.
    await symlink(folder, `${folder}-link`);
    // The link lies beside the folder, so removing the folder wouldn't remove it.
    ends.push(() => rm(`${folder}-link`));
    await expect(installStarterFoundation(`${folder}-link`, 'nextjs', foundation)).rejects.toThrow(
      'must be a real directory',
    );
  });
});
