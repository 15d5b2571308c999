/*
 * Times two ways to fetch the same branch into the same checkout, from a git host that runs in a
 * local test service. The setup signs in, creates a project, points its remote at the host and
 * pushes two commits. Each round then resets the remote-tracking branch before each of the two
 * fetches, and the ratio of the medians is returned.
 */
import { join } from 'node:path';
import { readVostrelGitCheckout } from '../app/features/project-source/main/custody/managed-checkout';
import { fetchPinnedGitBranch } from '../app/features/project-source/main/custody/pinned-fetch';
import { configureManagedRemote } from '../app/features/project-source/main/publishing/managed-remote';
import { createHostedTestProject } from '../local/cloud/git-host/git-host-fixture';
import { startTestService } from '../local/cloud/test-service';
import { measureTime, median, runPlainGit } from './large-project';

const ROUNDS = 15;

/**
 * Returns how many times longer the application's fetch takes than a plain `git fetch`. The application's fetch ignores
 * settings that redirect the remote.
 */
export async function measurePinnedFetch(): Promise<number> {
  // This variable would override git's setting `http.sslCAInfo`.
  delete process.env.GIT_SSL_CAINFO;
  const service = await startTestService();
  const project = await createHostedTestProject(await service.signIn('host'), 'shop');
  const { folder, git, id, origin, work } = project;
  try {
    // The folder is named after the sixth and seventh characters of the id: `abcde12xyz` would
    // give `12/abcde12xyz`.
    const repository = `${id.slice(5, 7)}/${id}`;
    const signIn = `echo username=x-access-token; echo password=${await project.mint()}`;
    await configureManagedRemote(work, {
      remoteUrl: `${origin}/${repository}.git`,
      credentialHelper: `!f() { ${signIn}; }; f`,
      certificate: join(folder, 'certificate.pem'),
    });
    const first = await project.commit('a.txt', 'first');
    await project.commit('a.txt', 'second');
    await git('push', '--quiet', 'origin', 'main');

    const [plain, pinned]: [number[], number[]] = [[], []];
    // Moves the tracking branch back to the first commit. Without this, only the very first fetch
    // would have a branch to update.
    const forget = () => git('update-ref', 'refs/remotes/origin/main', first);
    // The two kinds alternate, so that a slow phase of the computer affects both.
    for (let round = 0; round < ROUNDS; round += 1) {
      await forget();
      plain.push(await measureTime(() => runPlainGit(work, 'fetch', '--quiet', 'origin', 'main')));
      await forget();
      pinned.push(
        await measureTime(async () => {
          // Reading the checkout counts towards the time, because the fetch needs the remote that
          // it returns.
          const managed = await readVostrelGitCheckout(work);
          if (!managed) throw new Error('The checkout is not managed.');
          await fetchPinnedGitBranch(work, managed.remote, 'main');
        }),
      );
    }
    return median(pinned) / median(plain);
  } finally {
    await project.remove();
    await service.close();
  }
}
