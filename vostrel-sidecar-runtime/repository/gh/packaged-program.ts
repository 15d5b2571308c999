import { lstat, readFile, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { messageOf } from '../../../base/common/message-of';
import { digestOfFile } from '../../../base/node/file-digest';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { isThere } from '../../../base/node/is-there';
import { RepositoryFailure } from '../repository-failure';

/** The release of `gh` that comes with the application, for each platform. */
interface Manifest {
  version: string;
  targets: Readonly<Record<string, { binary_sha256: string } | undefined>>;
}

export const unavailableProgram = (
  reason = 'The packaged GitHub executor or sandbox is unavailable.',
) => new RepositoryFailure('EXECUTION_UNAVAILABLE', reason, { outcome: 'not_started' });

/** Each start copies the installed one. */
const NOT_INSTALLED = "Install GitHub's gh, then start Vostrel again.";

/** The one program that gets credentials for GitHub. It is looked at anew whenever it has changed. */
export class GitHubCliProgram {
  private verified = '';

  constructor(
    private readonly resourceRoot: string,
    private readonly executablePath: string,
  ) {}

  /** Answers its path without links; fails for any program but the one that was packaged. */
  async find(): Promise<string> {
    try {
      return await this.verify();
    } catch (error) {
      console.warn('[repository] the packaged gh is unavailable:', messageOf(error));
      throw unavailableProgram((await isThere(this.executablePath)) ? undefined : NOT_INSTALLED);
    }
  }

  private async verify(): Promise<string> {
    const [root, path, found] = await Promise.all([
      realpath(this.resourceRoot),
      realpath(this.executablePath),
      lstat(this.executablePath, { bigint: true }),
    ]);
    const isOwn =
      isPathInsideRoot(root, path) &&
      basename(path) === 'gh' &&
      found.isFile() &&
      (found.mode & 0o022n) === 0n;
    if (!isOwn) throw new Error('It is none of the application’s own programs.');
    const { dev, ino, size, mtimeNs, ctimeNs } = found;
    const identity = [path, dev, ino, size, mtimeNs, ctimeNs].join('\n');
    if (identity !== this.verified) {
      const digest = await this.expectedDigest(root);
      if (!digest || (await digestOfFile(path)) !== digest) throw new Error('It was changed.');
      this.verified = identity;
    }
    return path;
  }

  private async expectedDigest(root: string): Promise<string | undefined> {
    const text = await readFile(join(root, 'bin', 'github-cli-manifest.json'), 'utf8');
    const { targets }: Manifest = JSON.parse(text);
    return targets[`${process.platform}-${process.arch}`]?.binary_sha256;
  }
}
