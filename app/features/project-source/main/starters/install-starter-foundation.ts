/*
 * Works out the complete set of foundation files for one starter in memory, checks each target in
 * the folder, and only then starts to write. The plan maps a target path to its text and to
 * whether a file there may be overwritten. The check collects the targets that already exist, and
 * this set later selects the write flag. Since the whole plan is checked before the first write, a
 * conflict found at that point leaves the folder as it was.
 */
import { createHash } from 'node:crypto';
import { lstat, mkdir, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { readFileStatus } from '../../../../../base/node/file-status';
import type { StarterFoundation } from './starter-foundation';
import { STARTER_PROFILES } from './starter-profiles';
import type { TemplateStarter } from './starter-source';

const VERSION = '1.0.0';
const STAGED_FOLDER = `.vostrel/foundations/shadcn/${VERSION}`;
const RECORD = '.vostrel/foundation.json';

/** A file to add to the project. If the starter already has a file at this path, `mayReplace` must be set. */
interface PlannedFile {
  text: string;
  mayReplace: boolean;
}

/** Returns whether a file exists. Fails if its path leads out of the folder or contains a link. */
export async function inspectTarget(root: string, path: string): Promise<boolean> {
  // A backslash counts as a separator here, so `a\..\x` is refused on every platform, although the
  // walk below splits at `/` only.
  if (isAbsolute(path) || path.split(/[/\\]/).includes('..')) {
    throw new Error('Unsafe starter foundation path');
  }
  const names = path.split('/');
  // Walks down from the first name: for `app/layout.tsx`, `app` must be a folder and
  // `app/layout.tsx` a regular file. A missing part ends the walk with false, since nothing can
  // exist below it. `root` itself isn't checked here.
  for (const index of names.keys()) {
    const status = await readFileStatus(join(root, ...names.slice(0, index + 1)));
    if (!status) return false;
    const isFilename = index === names.length - 1;
    const hasExpectedType = isFilename ? status.isFile() : status.isDirectory();
    if (!hasExpectedType) {
      throw new Error(`Starter foundation path is a link or has an invalid type: ${path}`);
    }
  }
  return true;
}

function planFiles(
  starter: TemplateStarter,
  files: StarterFoundation['files'],
): Map<string, PlannedFile> {
  const { sourceRoot, stylesheet, publicLicense, files: ownFiles } = STARTER_PROFILES[starter];
  const textOf = (path: string) => {
    const text = files[path];
    // Only `undefined` counts as missing, because a file may be empty.
    if (text === undefined) {
      throw new Error(
        `The template for new projects is incomplete: ${path} is missing. Reinstall Vostrel.`,
      );
    }
    return text;
  };
  const plan = new Map<string, PlannedFile>();
  const ownFolder = `starters/${starter}/`;
  for (const [name, target] of Object.entries(ownFiles)) {
    plan.set(target, { text: textOf(ownFolder + name), mayReplace: true });
  }
  // A control is planned twice: below `sourceRoot` for use, and as a staged copy. For `nextjs`,
  // anything in `starters/vite-fastapi/` is left out.
  for (const [path, text] of Object.entries(files)) {
    const isControl = path.startsWith('components/') || path.startsWith('lib/');
    // Joined without a separator, so `sourceRoot` must be empty or end in `/`.
    if (isControl) plan.set(sourceRoot + path, { text, mayReplace: false });
    if (!path.startsWith('starters/') || path.startsWith(ownFolder)) {
      plan.set(`${STAGED_FOLDER}/${path}`, { text, mayReplace: false });
    }
  }
  // The record's hash is taken from this same string, so it matches the stylesheet exactly as
  // written.
  const styles = `${textOf('base.css')}\n${textOf('tokens.css')}`;
  plan.set(stylesheet, { text: styles, mayReplace: true });
  plan.set(publicLicense, { text: textOf('THIRD_PARTY_NOTICES.txt'), mayReplace: true });
  // Parsed during planning, so malformed JSON fails before anything is written.
  const { inputs, adjustments } = JSON.parse(textOf('default-theme.json'));
  const record = {
    schema_version: 1,
    foundation_id: 'shadcn',
    foundation_version: VERSION,
    status: 'ready',
    profile: starter,
    theme: inputs,
    theme_pending: true,
    css_seed_sha256: createHash('sha256').update(styles).digest('hex'),
    adjustments,
    foundation_exception: null,
  };
  plan.set(RECORD, { text: `${JSON.stringify(record, null, 2)}\n`, mayReplace: false });
  return plan;
}

/** Adds the user interface components, with their styles and configuration, to the template of a new project. */
export async function installStarterFoundation(
  root: string,
  starter: TemplateStarter,
  { files }: Pick<StarterFoundation, 'files'>,
): Promise<void> {
  // `lstat` doesn't follow links, so a root that is itself a link is rejected, even if it leads to
  // a folder.
  if (!(await lstat(root)).isDirectory()) {
    throw new Error('Starter staging root must be a real directory');
  }
  const plan = planFiles(starter, files);
  const existing = new Set<string>();
  for (const [target, { mayReplace }] of plan) {
    const isExisting = await inspectTarget(root, target);
    if (!isExisting) continue;
    // A second installation into the same folder also ends here, because the staged copies and the
    // record exist by then.
    if (!mayReplace) {
      throw new Error(
        `Starter already has foundation files at ${target}; preserve them and review the starter pin`,
      );
    }
    existing.add(target);
  }
  for (const [target, { text }] of plan) {
    const path = join(root, target);
    await mkdir(dirname(path), { recursive: true });
    // Throws if a part of the path has become a symbolic link since the first check.
    await inspectTarget(root, target);
    // `wx` makes the write fail if a file has appeared at a target that was free during the check.
    await writeFile(path, text, { flag: existing.has(target) ? 'w' : 'wx' });
  }
}
