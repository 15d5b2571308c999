/*
 * Compares the duration of a backup with that of plain git commands. measureBackup() starts a
 * local cloud, fills two projects in the same way, backs up each once, and then times both ways in
 * turn after changing a single file. It returns the ratio of the two medians, so 2 means that a
 * backup takes twice as long.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { runGit } from '../base/node/git';
import { makeFiles, measureTime, median, runPlainGit } from './large-project';
import { startBackups } from './vostrel-git-fixture';

/**
 * Together with the next constant, this gives 50 × 100 = 5,000 files for each project.
 */
const FOLDERS = 50;
const FILES_OF_FOLDER = 100;
const ROUNDS = 15;

async function makeProject(folder: string): Promise<void> {
  for (let number = 0; number < FOLDERS; number += 1) {
    await makeFiles(join(folder, `part-${number}`), FILES_OF_FOLDER);
  }
}

/** Does the same as a backup, but with plain git commands and a local repository as its destination. */
async function backUpPlainly(folder: string, host: string): Promise<void> {
  await runPlainGit(folder, 'add', '-A');
  // Sets the name and email for this one command, so the commit doesn't depend on the computer's
  // git configuration.
  await runPlainGit(folder, '-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'Backup');
  await runPlainGit(folder, 'push', '-q', host, 'HEAD:refs/heads/main');
}

/** Returns how many times longer a backup of one changed file takes than the same steps with plain git. */
export async function measureBackup(scripts: string): Promise<number> {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'backup-bench-')));
  const options = ['--data', join(home, 'cloud'), '--mode', 'test'];
  const cloud = spawn(process.execPath, [join(scripts, 'local/cloud.js'), ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  try {
    // The first line of the cloud's output is JSON with its address, so waiting for it also
    // ensures that the address is known before backups start.
    const [line] = await once(createInterface(cloud.stdout), 'line');
    const backups = await startBackups(JSON.parse(line).address, home, scripts);
    const [ours, plain, host] = [join(home, 'ours'), join(home, 'plain'), join(home, 'host.git')];
    await Promise.all([makeProject(ours), makeProject(plain)]);
    await runGit(['init', '-q', '-b', 'main'], plain);
    await runGit(['init', '-q', '--bare', host], home);
    const projectId = await backups.newProject(ours);
    const backUp = async () => {
      const { kind } = await backups.backUp(projectId, ours);
      if (kind !== 'backed-up') throw new Error(`The backup has ended as ${kind}.`);
    };
    // The first backups have to transfer all files, so they aren't timed.
    await backUp();
    await backUpPlainly(plain, host);

    const [bare, whole]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      // The number of the round makes the content differ each time. If it stayed the same, git
      // would have nothing to commit.
      const change = (folder: string) => writeFile(join(folder, 'part-7/7.ts'), `${round}`);
      // Alternates between both ways within a round, so that a change in the computer's load
      // affects both series alike.
      await change(plain);
      bare.push(await measureTime(() => backUpPlainly(plain, host)));
      await change(ours);
      whole.push(await measureTime(backUp));
    }
    await backups.broker.stop();
    return median(whole) / median(bare);
  } finally {
    cloud.kill();
    // Waits for the exit before deleting the folder, because the cloud keeps its data there.
    await once(cloud, 'exit');
    await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 1000 });
  }
}
