// Creates git repositories from the project templates in `local/starters`, from which the application creates new
// projects.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { devNull } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const starters = join(dirname(dirname(fileURLToPath(import.meta.url))), 'local', 'starters');

/**
 * The author of the commits. It is always the same, so that the same files result in the same commit on every
 * computer.
 */
const AUTHOR = {
  NAME: 'Vostrel',
  EMAIL: 'starters@vostrel.invalid',
  DATE: '2026-01-01T00:00:00Z',
};
const MESSAGE = 'Add the project template';

/** Returns the environment for git. It contains the author, and none of the user's own git settings. */
function createGitEnvironment() {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'));
  const environment = {
    ...Object.fromEntries(inherited),
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: devNull,
  };
  for (const [name, value] of Object.entries(AUTHOR)) {
    environment[`GIT_AUTHOR_${name}`] = value;
    environment[`GIT_COMMITTER_${name}`] = value;
  }
  return environment;
}

/** Commits the folder's files to the bare repository, without a parent commit. Returns the commit's ID. */
async function packRepository(gitPath, folder, repository) {
  const runGit = async (env, ...args) => {
    const { stdout } = await promisify(execFile)(gitPath, args, { env });
    return stdout.trim();
  };
  const environment = createGitEnvironment();
  if (!existsSync(join(repository, 'HEAD'))) {
    await runGit(environment, 'init', '--quiet', '--bare', '-b', 'main', '--template=', repository);
  }

  const index = join(repository, `index.${process.pid}`);
  const inRepository = {
    ...environment,
    GIT_DIR: repository,
    GIT_WORK_TREE: folder,
    GIT_INDEX_FILE: index,
  };
  try {
    await runGit(inRepository, '-C', folder, 'add', '-A');
    const tree = await runGit(inRepository, 'write-tree');
    const commit = await runGit(inRepository, 'commit-tree', tree, '-m', MESSAGE);
    await runGit(inRepository, 'update-ref', 'refs/heads/main', commit);
    return commit;
  } finally {
    await rm(index, { force: true });
  }
}

/** Returns the texts of all files in a folder, by their paths. */
async function readTexts(folder) {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .sort();
  const texts = await Promise.all(files.map((file) => readFile(file, 'utf8')));
  const paths = files.map((file) => relative(folder, file).replaceAll(sep, '/'));
  return Object.fromEntries(paths.map((path, index) => [path, texts[index]]));
}

/**
 * Commits the folder's files if they have changed, and returns the commit's ID. Changes are detected without git,
 * which would be slower.
 */
async function packChanged(gitPath, folder, repository) {
  const content = JSON.stringify([AUTHOR, MESSAGE, await readTexts(folder)]);
  const digest = createHash('sha256').update(content).digest('hex');
  const stampFile = join(repository, 'made-from');
  const stamp = await readFile(stampFile, 'utf8').catch(() => '');
  const [lastDigest, lastCommit] = stamp.split(' ');
  if (lastDigest === digest) return lastCommit;
  const commit = await packRepository(gitPath, folder, repository);
  await writeFile(stampFile, `${digest} ${commit}`);
  return commit;
}

export async function packProjectTemplates(gitPath, folder) {
  const revisions = await Promise.all(
    ['nextjs', 'vite-fastapi'].map(async (name) => {
      const repository = join(folder, 'vostrelhq', `starter-${name}.git`);
      return [name, await packChanged(gitPath, join(starters, name), repository)];
    }),
  );
  return {
    revisions: Object.fromEntries(revisions),
    files: await readTexts(join(starters, 'foundation')),
  };
}
