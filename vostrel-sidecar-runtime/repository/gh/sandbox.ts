import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

interface GitHubCliPaths {
  program: string;
  home: string;
  workspace: string;
  /** The path of the git program that `gh` may run. */
  git?: string;
  gitCommonDirectory?: string;
}

const SYSTEM = ['/System', '/usr/lib', '/usr/share', '/private/etc', '/dev'];
const KEYCHAIN = ['com.apple.securityd', 'com.apple.SecurityServer', 'com.apple.securityd.xpc'];

/** Returns the rules of the macOS sandbox in which `gh` runs. */
function profileFor({ program, home, workspace, git, gitCommonDirectory }: GitHubCliPaths) {
  const literal = (path: string) => `(literal ${JSON.stringify(path)})`;
  const below = (...paths: string[]) =>
    paths.map((path) => `(subpath ${JSON.stringify(path)})`).join(' ');
  const rules = [
    '(version 1)',
    '(deny default)',
    '(allow process-fork sysctl-read mach-lookup network-outbound ipc-posix-shm system-socket)',
    '(allow signal (target self))',
    '(allow file-read-data (literal "/"))',
    `(allow process-exec ${[program, ...(git ? [git] : [])].map(literal).join(' ')})`,
    '(allow file-read-metadata)',
    git && `(allow file-read* ${below(dirname(git))})`,
    gitCommonDirectory && `(allow file-read* file-write* ${below(gitCommonDirectory)})`,
    `(allow file-read* ${below(...SYSTEM, home, workspace)} ${literal(program)})`,
    `(allow file-write* ${below(home, workspace)} (literal "/dev/null"))`,
    `(deny mach-lookup ${KEYCHAIN.map((name) => `(global-name "${name}")`).join(' ')})`,
  ];
  return `${rules.filter(Boolean).join('\n')}\n`;
}

/**
 * Returns the command line that starts `gh`, or null if the operating system isn't supported. On macOS, it runs `gh`
 * in a sandbox with access only to the files that it needs.
 */
export async function createSandboxedGhCommand(
  paths: GitHubCliPaths,
  argv: readonly string[],
): Promise<[program: string, ...words: string[]] | null> {
  switch (process.platform) {
    case 'linux':
      return [paths.program, ...argv];
    case 'darwin': {
      const profile = join(paths.home, 'executor.sb');
      await writeFile(profile, profileFor(paths), { mode: 0o600 });
      return ['/usr/bin/sandbox-exec', '-f', profile, paths.program, ...argv];
    }
    default:
      return null;
  }
}
