import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { isUploadedCode } from './uploaded-code';

it.each([
  ['server.js', `writeFileSync(\`backup.\${format}\`, text)`, false],
  ['server.js', `writeFileSync(\`\${table}.\${format}\`, text)`, false],
  ['backup.py', 'open(f"backup.{format}", "w")', false],
  ['server.js', `writeFileSync(\`report.\${format}\`, text)`, true],
])(
  'backup.sql counts as a backup if a program may have written it (%s: %s)',
  async (path, program, isUploaded) => {
    const folder = mkdtempSync(join(tmpdir(), 'uploaded-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    writeFileSync(join(folder, path), program);
    execFileSync('git', ['init', '--quiet'], { cwd: folder });
    execFileSync('git', ['add', '--all'], { cwd: folder });
    expect(await isUploadedCode(folder, 'backup.sql', new Set([path]))).toBe(isUploaded);
  },
);
