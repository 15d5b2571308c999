import { RULES_FILE } from '../../../base/common/rules-file';
import { openFileInside } from '../tools/contained-path';
import { createTextDecoder, toUnixLineEndings } from '../tools/text-encoding';

const LONGEST = 32 * 1024;

/** Returns the user's instructions for all agents that work in a folder, or an empty string if there are none. */
export async function readProjectRules(folder: string): Promise<string> {
  const file = await openFileInside(folder, RULES_FILE).catch(() => null);
  if (!file) return '';
  try {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(LONGEST + 1), 0, LONGEST + 1, 0);
    const bytes = buffer.subarray(0, Math.min(bytesRead, LONGEST));
    const text = toUnixLineEndings(createTextDecoder(bytes).read(bytes)).trim();
    if (text.includes('\0')) return '';
    return bytesRead > LONGEST ? `${text}\n[The file is longer. Read the rest of it.]` : text;
  } catch {
    return '';
  } finally {
    await file.close();
  }
}
