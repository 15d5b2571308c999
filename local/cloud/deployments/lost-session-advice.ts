import { runCommand } from '../../../base/node/git';
import { getGitExecutablePath } from '../git-host/host-git';

const SECURE_COOKIE = 'secure *[:=] *(true|[^,;}]*prod)';

/**
 * Advises the user if an app uses express-session and sends its session cookie only over https, because visitors use
 * http. Apps aren't told that visitors use https: some, such as those with Next.js, would then redirect visitors to
 * https addresses, where nothing responds.
 */
export async function getAdviceAboutHttpsOnlySessionCookies(
  appFolder: string,
): Promise<string | null> {
  const forms = ['--all-match', '-e', 'express-session', '-e', SECURE_COOKIE];
  const args = ['grep', '-lIE', ...forms, '--', '*.js', '*.mjs', '*.cjs', '*.ts'];
  const { code, stdout } = await runCommand(getGitExecutablePath(), args, appFolder);
  const [file] = stdout.split('\n');
  if (code !== 0 || !file) return null;
  return `Visitors can’t stay signed in, because the session cookies in ${file} require HTTPS, and the app uses HTTP. Set secure: "auto" in this file.`;
}
