import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { recordOrEmpty } from '../../../base/common/is-record';
import { usesPackage } from '../../../base/node/project/monorepo-packages';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { MAX_SECRETS } from '../../../base/node/redaction';
import { retryWhileLocked } from '../locked-database';
import { decryptText, encryptText } from '../encrypted-text';
import { DATA_FOLDER_VARIABLE, type DeclaredVariable, readDeclaredVariables } from './declared-variables';
import type { Deployment, DeploymentStore } from './deployment-store';
import type { EnvironmentStore } from './environment-store';
import { createLiveAddressReplacer } from './live-address-replacer';
import { removeFoldersOfDeletedProjects } from './remove-folder';

export type AppValues = Record<string, string>;

/** What the programs of one version get. */
interface AppEnvironment {
  variables: AppValues;
  /** The user's own values: no log may show them. */
  secrets: string[];
}

interface EnvironmentOptions {
  store: Pick<DeploymentStore, 'read' | 'change'>;
  known: EnvironmentStore;
  /** Seals the values. */
  key: Uint8Array;
  /** Holds a folder for each version. */
  versions: string;
  /** Holds a folder for what each project's app saves. */
  appData: string;
  /** Where the app of a project is found. */
  addressOf(projectId: string): string;
}

/** What a version declared whose files may be gone. Stored data can have the mere names. */
const declaredBy = (run: Deployment): DeclaredVariable[] =>
  JSON.parse(run.declared_names ?? '[]').map((one: string | DeclaredVariable) =>
    typeof one === 'string' ? { name: one, isRequired: false, fallback: null } : one,
  );

/** The values of published apps, and the place for what the apps save. */
export function createAppEnvironments(options: EnvironmentOptions) {
  const { store, known, key, versions, appData } = options;
  /** Where the app of a project saves what is to last. */
  const dataFolderOf = (projectId: string) => join(appData, projectId);
  const seal = (runId: string, values: AppValues) => encryptText(key, runId, JSON.stringify(values));

  function valuesOf(run: Deployment | null): AppValues {
    const text = run?.environment && decryptText(key, run.id, run.environment);
    return text ? JSON.parse(text) : {};
  }

  /** The former values, without those that only the former version has asked for. */
  function keptValues(former: Deployment | null, declared: readonly string[]): AppValues {
    if (!former) return {};
    const formerly = declaredBy(former).map(({ name }) => name);
    const wanted = [...declared, ...known.addedNames(former.project_id)];
    const kept = Object.entries(valuesOf(former)).filter(
      ([name]) => wanted.includes(name) || !formerly.includes(name),
    );
    return Object.fromEntries(kept);
  }

  /**
   * Some servers answer for nothing but the address that they are told: SvelteKit's takes forms from there.
   * Hugo writes it into the links of each page.
   */
  async function originOf({ id, project_id }: Deployment): Promise<AppValues> {
    const files = getProjectFiles(join(versions, id));
    const address = options.addressOf(project_id);
    const { build } = recordOrEmpty((await readPackageManifest(files))?.scripts);
    if (/\bhugo\b/.test(String(build))) return { HUGO_BASEURL: address };
    if (await usesPackage(files, '@sveltejs/adapter-node')) return { ORIGIN: address };
    if (!(await usesPackage(files, '@angular/ssr'))) return {};
    return { NG_ALLOWED_HOSTS: new URL(address).hostname };
  }

  /** What a version starts with: always the values with which it was built. */
  async function of(run: Deployment): Promise<AppEnvironment> {
    const version = join(versions, run.id);
    const [declared, atLiveAddress] = await Promise.all([
      readDeclaredVariables(version),
      createLiveAddressReplacer(version, options.addressOf(run.project_id)),
    ]);
    const fallbacks = declared.flatMap(({ name, fallback }) =>
      fallback === null ? [] : [[name, atLiveAddress(fallback)]],
    );
    const values = valuesOf(run);
    const folder = dataFolderOf(run.project_id);
    await mkdir(folder, { recursive: true });
    return {
      variables: {
        ...Object.fromEntries(fallbacks),
        ...(await originOf(run)),
        ...values,
        [DATA_FOLDER_VARIABLE]: folder,
      },
      secrets: Object.values(values),
    };
  }

  return {
    of,
    dataFolderOf,

    /** The names of the variables for which a version has values of the user's. */
    givenNames: (run: Deployment): string[] => Object.keys(valuesOf(run)),

    /** Whether a run has got these values already. */
    has(run: Deployment, given: AppValues): boolean {
      const values = valuesOf(run);
      return Object.entries(given).every(([name, value]) => values[name] === value);
    },

    /** Stores values for a run that hasn't been built yet, in addition to those of an earlier run or its own. */
    give(runId: string, given: AppValues, earlier = store.read(runId)): Deployment | null {
      const environment = seal(runId, { ...valuesOf(earlier), ...given });
      return store.change(runId, { environment, awaited_names: null });
    },

    /** Changes the values of a version that is offline: the next one begins with them. */
    keep(offline: Deployment, given: AppValues): Deployment | null {
      const environment = seal(offline.id, { ...valuesOf(offline), ...given });
      const environment_version = known.highestVersion(offline.project_id) + 1;
      return store.change(offline.id, { environment, environment_version });
    },

    /**
     * Puts the run's own values over those of the version that went live last. Null when one is
     * missing: the run then waits for it. Fails with a sentence for the user when there are too many.
     */
    async settle(runId: string): Promise<AppEnvironment | null> {
      const declared = await readDeclaredVariables(join(versions, runId));
      const run = store.read(runId);
      // It went with its project.
      if (!run) return null;
      const former = known.lastLive(run.project_id);
      const given = valuesOf(run);
      const names = declared.map(({ name }) => name);
      const values = { ...keptValues(former, names), ...given };
      const held = { ...(await originOf(run)), ...values };
      const missing = declared.filter(({ name, isRequired }) => isRequired && !(name in held));
      const count = Object.keys(values).length + missing.length;
      if (count > MAX_SECRETS) {
        throw new Error(
          `An app has at most ${MAX_SECRETS} values, and this one would have ${count}. In .env.example, write “# NAME=” for those that it can do without.`,
        );
      }
      if (missing.length > 0) {
        const awaited_names = JSON.stringify(missing.map(({ name }) => name));
        await retryWhileLocked(() => store.change(runId, { awaited_names, attempts: 0 }));
        return null;
      }
      const highest = known.highestVersion(run.project_id);
      const isSame = former?.environment_version === highest && Object.keys(given).length === 0;
      const environment_version = isSame ? highest : highest + 1;
      const environment = seal(runId, values);
      const settled = await retryWhileLocked(() =>
        store.change(runId, {
          environment,
          environment_version,
          declared_names: JSON.stringify(declared),
        }),
      );
      return settled && of(settled);
    },

    /** The names that the version that was live last reads or has, and what is known of each. */
    async describe(live: Deployment) {
      const declared = live.is_deployed
        ? await readDeclaredVariables(join(versions, live.id))
        : declaredBy(live);
      const values = valuesOf(live);
      const others = new Set([...Object.keys(values), ...known.addedNames(live.project_id)]);
      for (const { name } of declared) others.delete(name);
      const added = [...others].sort().map((name) => ({ name, isRequired: false, fallback: null }));
      const variables = [...declared, ...added].map(({ name, isRequired, fallback }) => ({
        name,
        required: isRequired,
        source: 'user',
        configured: name in values || (!isRequired && fallback !== null),
      }));
      return [
        ...variables,
        { name: DATA_FOLDER_VARIABLE, required: false, source: 'provisioned', configured: true },
      ];
    },

    /** Removes what the apps of projects have saved that are no more. */
    tidy: (isKnown: (projectId: string) => boolean) => removeFoldersOfDeletedProjects(appData, isKnown),
  };
}

export type AppEnvironments = ReturnType<typeof createAppEnvironments>;
