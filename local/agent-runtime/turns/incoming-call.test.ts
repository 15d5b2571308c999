/*
 * Feeds the JSON arguments of one call in pieces, and checks that the display changes from the
 * tool's name to the file, and then also gives a line count.
 */
import { expect, it } from 'vitest';
import { createFileTools } from '../tools/file-tools';
import { PreviousFileContents } from '../tools/previous-file-contents';
import { SeenFiles } from '../tools/seen-files';
import { IncomingCall } from './incoming-call';
import { KnownSecrets } from './known-secrets';

it('while the model is writing a tool call, the user sees the name of the file and the number of its lines', async () => {
  const tools = createFileTools(new SeenFiles(), new PreviousFileContents('', (text) => text));
  const call = new IncomingCall('a', 'write_file', tools, new KnownSecrets(null));
  await call.write('{"file_');
  expect(call.shown).toMatchObject({ display_verb: 'Use', display_target: 'write_file' });
  // `\\n` yields a backslash and an "n", which is how JSON writes a line break and what the
  // counter looks for.
  await call.write('path": "src/a.ts", "content": "one\\n');
  expect(call.shown).toMatchObject({ display_verb: 'Write', display_target: 'src/a.ts' });
  expect(call.shown.status_text).toBeUndefined();
  // These 300 breaks and the one above make 301, well past the 20 from which a status is shown.
  for (let line = 0; line < 300; line++) await call.write('another line\\n');
  expect(call.shown.status_text).toBe('Write src/a.ts: 301 lines written');
});
