import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import {
  BaseSequencer,
  type Reporter,
  type TestModule,
  type TestProject,
  type TestSpecification,
} from 'vitest/node';

const root = join(import.meta.dirname, '..');
const record = join(root, 'test-seconds.json');
/** The order of the others hardly matters. */
const SHORT_S = 2;

const readRecord = (): Record<string, number> => JSON.parse(readFileSync(record, 'utf8'));
const nameOf = (moduleId: string) => relative(root, moduleId).replaceAll('\\', '/');

/**
 * The run would otherwise end with a long file that started last, while all other processors idle. The
 * projects take turns, so that at any time tests that mostly wait run beside others that mostly compute.
 */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const record = readRecord();
    const secondsOf = ({ moduleId }: TestSpecification) => record[nameOf(moduleId)] ?? 1;
    const sorted = (await super.sort(files)).sort(
      (one, other) => secondsOf(other) - secondsOf(one),
    );
    const begun = new Map<TestProject, number>();
    const places = sorted.map((file) => {
      const before = begun.get(file.project) ?? 0;
      begun.set(file.project, before + secondsOf(file));
      return { file, before };
    });
    /** Which part of its project's work lies before a file. Those that can share a process come last, in a row. */
    const placeOf = ({ file, before }: (typeof places)[number]) =>
      file.project.config.isolate ? before / (begun.get(file.project) ?? 1) : 1;
    return places.sort((one, other) => placeOf(one) - placeOf(other)).map(({ file }) => file);
  }
}

/** Writes down how long the files of a run took: `npx vitest run --reporter=./tests/longest-first.ts`. */
export default class DurationsRecorder implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const all = readRecord();
    for (const module of modules) all[nameOf(module.moduleId)] = secondsOf(module);
    const seconds = Object.entries(all)
      .filter(([name, seconds]) => seconds >= SHORT_S && existsSync(join(root, name)))
      .sort(([, one], [, other]) => other - one);
    writeFileSync(record, `${JSON.stringify(Object.fromEntries(seconds), null, 2)}\n`);
  }
}

/** With its imports, which are most of what a test of the window takes. */
function secondsOf(module: TestModule): number {
  const { duration, collectDuration, setupDuration, environmentSetupDuration } =
    module.diagnostic();
  return Math.round((duration + collectDuration + setupDuration + environmentSetupDuration) / 1000);
}
