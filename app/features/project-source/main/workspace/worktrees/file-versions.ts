import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isolatedFromInheritedRepository, splitList } from '../../../../../../base/node/git';
import { answerOf, pathInput, runCheckpointGit } from '../checkpoints/checkpoint-git';

/** Mode and content of files, by name. That a file is gone is a version, too. */
export type FileVersions = ReadonlyMap<string, string>;

/** How git lists what differs between two states. */
export const RAW_LIST = ['--raw', '--no-renames', '--no-abbrev', '-z'];

export function parseRawList(output: string): FileVersions {
  const fields = splitList(output);
  const versions = new Map<string, string>();
  for (let place = 0; place + 1 < fields.length; place += 2) {
    const [, mode, , content] = (fields[place] ?? '').split(' ');
    versions.set(fields[place + 1] ?? '', `${mode} ${content}`);
  }
  return versions;
}

type Git = (args: string[], stdin?: Uint8Array) => Promise<string>;

/** Lists the files as they lie in a folder beside those of its commit; git's own list stays as it is. */
async function withFilesOf<Seen>(
  folder: string,
  names: readonly string[],
  flags: readonly string[],
  look: (git: Git, versions: FileVersions) => Promise<Seen>,
): Promise<Seen> {
  const place = await mkdtemp(join(tmpdir(), 'files-'));
  const env = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(place, 'index') };
  const git: Git = (args, stdin) => answerOf(runCheckpointGit(args, folder, { env, stdin }));
  try {
    await git(['read-tree', 'HEAD']);
    const update = ['update-index', ...flags, '--add', '--remove', '-z', '--stdin'];
    await git(update, pathInput(names));
    return await look(
      git,
      parseRawList(await git(['diff-index', '--cached', ...RAW_LIST, 'HEAD'])),
    );
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/** Of these files, the versions that differ from the folder's commit. */
export const readOpenVersions = (folder: string, names: readonly string[]): Promise<FileVersions> =>
  withFilesOf(folder, names, ['--info-only'], async (_git, versions) => versions);

/** The same, and the commit's files with these ones in their place, as a tree that git has. */
export const storeOpenVersions = (
  folder: string,
  names: readonly string[],
): Promise<{ versions: FileVersions; tree: string }> =>
  withFilesOf(folder, names, [], async (git, versions) => ({
    versions,
    tree: (await git(['write-tree'])).trim(),
  }));
