// Generates the TypeScript code in generated/ from the .proto files if they have changed.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

const here = dirname(fileURLToPath(import.meta.url));
const root = join(here, '..', '..');
const target = join(here, 'generated');
const template = join(root, 'buf.gen.yaml');
const stampName = '.made-from';

async function filesIn(folder) {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true }).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
    .sort();
}

const textOf = (file) => readFile(file, 'utf8').catch(() => null);

/** Returns a hash of all files that the generated code depends on. */
async function digestOfSources() {
  const protos = (await filesIn(here)).filter((name) => name.endsWith('.proto'));
  const sources = [
    ...protos.map((name) => join(here, name)),
    template,
    fileURLToPath(import.meta.url),
    join(root, 'node_modules', 'ts-proto', 'package.json'),
  ];
  const digest = createHash('sha256');
  for (const file of sources) {
    digest
      .update(`${relative(root, file)}\0`)
      .update(await readFile(file))
      .update('\0');
  }
  return digest.digest('hex');
}

/**
 * Changes how the generated code writes properties. With `object[key] = value` and the key "__proto__", a message could
 * replace the object's prototype, and so add properties that aren't validated.
 */
function withOwnKeys(code) {
  return code.replace(
    /^( *)([\w.]+)\[(key|k|entry\d+\.key)\] = (.+);$/gm,
    (line, indent, object, key, value) =>
      [
        `${indent}if (${key} === "__proto__") {`,
        `${indent}  globalThis.Object.defineProperty(${object}, ${key}, {`,
        `${indent}    value: ${value}, writable: true, enumerable: true, configurable: true,`,
        `${indent}  });`,
        `${indent}} else {`,
        `  ${line}`,
        `${indent}}`,
      ].join('\n'),
  );
}

/**
 * Makes the generated code throw an error if a field extends beyond the end of its message. Otherwise, it would also
 * read the bytes that follow the message.
 */
function withCheckedEnd(code) {
  return code.replace(
    /( +reader\.skip\(tag & 7\);\n +\}\n)( +)(return message;)/g,
    '$1$2if (reader.pos > end) throw new globalThis.RangeError("A field extends beyond the end of its message");\n$2$3',
  );
}

export async function generateTypeScriptFromProtobuf() {
  const digest = await digestOfSources();
  // The stamp contains the hash of the sources and the names of the generated files. If it is still correct, the
  // generated files are current.
  const createStamp = (names) => [digest, ...names.filter((name) => name !== stampName)].join('\n');
  const currentStamp = await textOf(join(target, stampName));
  if (currentStamp === createStamp(await filesIn(target))) return;

  const buildFolder = join(root, 'dist');
  await mkdir(buildFolder, { recursive: true });
  // Generates the code in a temporary folder first, so that other programs never read incomplete files.
  const temporaryFolder = await mkdtemp(join(buildFolder, 'proto-'));
  try {
    await promisify(execFile)(
      join(root, 'node_modules', '.bin', 'buf'),
      ['generate', relative(root, here), '--template', template, '--output', temporaryFolder],
      { cwd: root },
    );
    const outputFolder = join(temporaryFolder, relative(root, target));
    const names = await filesIn(outputFolder);
    // Deletes the stamp file, which marks the generated files as current, before any of these files is changed.
    await rm(join(target, stampName), { force: true });
    for (const name of names) {
      const generatedFile = join(outputFolder, name);
      const targetFile = join(target, name);
      const code = withCheckedEnd(withOwnKeys(await readFile(generatedFile, 'utf8')));
      const isUnchanged = (await textOf(targetFile)) === code;
      if (isUnchanged) continue;
      await writeFile(generatedFile, code);
      await mkdir(dirname(targetFile), { recursive: true });
      await rename(generatedFile, targetFile);
    }
    for (const name of await filesIn(target)) {
      const isOutdated = !names.includes(name) && name !== stampName;
      if (isOutdated) await rm(join(target, name), { force: true });
    }
    await writeFile(join(temporaryFolder, stampName), createStamp(names));
    await rename(join(temporaryFolder, stampName), join(target, stampName));
  } finally {
    await rm(temporaryFolder, { recursive: true, force: true });
  }
}
