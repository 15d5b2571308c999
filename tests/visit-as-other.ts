import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const VISIT = `require('node:http').get(process.argv[1], { agent: false }, (answer) => {
  answer.pipe(process.stdout);
}).on('error', ({ code }) => console.log(code));`;

/** Only root can be somebody else, and only Linux tells servers who that is. */
export const canBeOther = process.platform === 'linux' && process.getuid?.() === 0;

/** What another user of this computer gets there: the answer's text, or why there is none. */
export async function visitAsOther(url: string): Promise<string> {
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', VISIT, url], {
    uid: 65534,
    gid: 65534,
    cwd: '/',
  });
  return stdout.trim();
}
