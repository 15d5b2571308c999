import { runCommand } from '../../../base/node/git';
import { getHostGitPath } from '../git-host/host-git';

const FOR_HTTPS = 'secure *[:=] *(true|[^,;}]*prod)';

/**
 * express-session keeps back a cookie for https where it hears of none. No app is told of https: others, such
 * as those of Next.js, would lead their visitors there, where nobody answers.
 */
export async function adviseOnLostSessions(folder: string): Promise<string | null> {
  const forms = ['--all-match', '-e', 'express-session', '-e', FOR_HTTPS];
  const args = ['grep', '-lIE', ...forms, '--', '*.js', '*.mjs', '*.cjs', '*.ts'];
  const { code, stdout } = await runCommand(getHostGitPath(), args, folder);
  const [file] = stdout.split('\n');
  if (code !== 0 || !file) return null;
  return `Nobody stays signed in: ${file} keeps its session cookies for https, and the app is reached by http. Write secure: "auto" there, which suits both.`;
}
