import { leaveOutSecrets, tellOfSecrets } from '../../../base/node/git';

const STAGES = /\bgit\b[^\n;&|]*\b(?:add|commit|stage)\b/;

/**
 * Agents commit with git itself, often with all that is there. Answers what to tell one whose command
 * may have meant a file with secrets.
 */
export async function leaveOutSecretsBefore(command: string, folder: string): Promise<string> {
  if (!STAGES.test(command)) return '';
  const paths = await leaveOutSecrets(folder).catch(() => []);
  return paths.length > 0 ? `[${tellOfSecrets(paths)} Leave it so.]` : '';
}
