import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { usesPackage } from '../../../base/node/project/monorepo-packages';
import { readPackageManifest } from '../../../base/node/project/package-manager';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { MAX_SECRETS } from '../../../base/node/redaction';
import { decryptText, encryptText } from '../encrypted-text';
import { retryWhileLocked } from '../locked-database';
import {
  DATA_FOLDER_VARIABLE,
  type DeclaredVariable,
  readVariablesFromEnvExample,
} from './declared-variables';
import type { Deployment, DeploymentStore } from './deployment-store';
import type { EnvironmentStore } from './environment-store';
import { createLocalhostUrlReplacer } from './live-address-replacer';
import { removeFoldersOfDeletedProjects } from './remove-folder';
import { UPLOAD_RECORD_ENDING } from './uploaded-code';

export type AppValues = Record<string, string>;

/** The environment variables for the programs of one published version of an app. */
interface AppEnvironment {
  variables: AppValues;
  /** Values that the user has entered. Logs must not show them. */
  secrets: string[];
}

interface EnvironmentOptions {
  store: Pick<DeploymentStore, 'read' | 'change'>;
  known: EnvironmentStore;
  /** Encrypts the values. */
  key: Uint8Array;
  /** The path of the folder that contains a subfolder for each published version of an app. */
  versions: string;
  /** The path of the folder that contains a subfolder for each project, with the data of its app. */
  appData: string;
  /** Returns the address at which a project's app is published. */
  addressOf(projectId: string): string;
}

/**
 * Returns the environment variables that a version declared. Reads them from the database, because the version's files
 * may have been deleted. Older database entries contain only the names.
 */
const getDeclaredVariables = (run: Deployment): DeclaredVariable[] =>
  JSON.parse(run.declared_names ?? '[]').map((one: string | DeclaredVariable) =>
    typeof one === 'string' ? { name: one, isRequired: false, fallback: null } : one,
  );

/** Manages the environment variables of published apps, and the folders in which these apps store data. */
export function createEnvironmentVariableManager(options: EnvironmentOptions) {
  const { store, known, key, versions, appData } = options;
  /** Returns the folder in which a project's app stores data. All versions of the app share this folder. */
  const dataFolderOf = (projectId: string) => join(appData, projectId);
  const seal = (runId: string, values: AppValues) =>
    encryptText(key, runId, JSON.stringify(values));

  function decryptValues(
    run: Deployment | null,
    encryptedValues = run?.next_environment ?? run?.environment,
  ): AppValues {
    const text = run && encryptedValues && decryptText(key, run.id, encryptedValues);
    return text ? JSON.parse(text) : {};
  }

  /** Returns the former version's values, except for variables that the app no longer declares. */
  function getKeptValues(former: Deployment | null, declared: readonly string[]): AppValues {
    if (!former) return {};
    const currentNames = [...declared, ...known.addedNames(former.project_id)];
    const formerNames = getDeclaredVariables(former).map(({ name }) => name);
    const values = decryptValues(former);
    for (const name of formerNames) {
      if (!currentNames.includes(name)) delete values[name];
    }
    return values;
  }

  /**
   * Returns the variables by which some frameworks learn their public address. SvelteKit accepts forms only from this
   * address, Angular responds only at its host name, and Hugo writes it into links.
   */
  async function getAddressVariables({ id, project_id }: Deployment): Promise<AppValues> {
    const files = getProjectFiles(join(versions, id));
    const address = options.addressOf(project_id);
    const { build } = getRecordOrEmptyObject((await readPackageManifest(files))?.scripts);
    if (/\bhugo\b/.test(String(build))) return { HUGO_BASEURL: address };
    if (await usesPackage(files, '@sveltejs/adapter-node')) return { ORIGIN: address };
    if (!(await usesPackage(files, '@angular/ssr'))) return {};
    return { NG_ALLOWED_HOSTS: new URL(address).hostname };
  }

  /** Returns the environment variables with which a deployed version of an app is started. */
  async function of(run: Deployment): Promise<AppEnvironment> {
    const version = join(versions, run.id);
    const [declared, atLiveAddress] = await Promise.all([
      readVariablesFromEnvExample(version),
      createLocalhostUrlReplacer(version, options.addressOf(run.project_id)),
    ]);
    const fallbacks = declared.flatMap(({ name, fallback }) =>
      fallback === null ? [] : [[name, atLiveAddress(fallback)]],
    );
    const values = decryptValues(run, run.environment);
    const folder = dataFolderOf(run.project_id);
    await mkdir(folder, { recursive: true });
    return {
      variables: {
        ...Object.fromEntries(fallbacks),
        ...(await getAddressVariables(run)),
        ...values,
        [DATA_FOLDER_VARIABLE]: folder,
      },
      secrets: Object.values(values),
    };
  }

  return {
    of,
    dataFolderOf,

    /** Returns the names of the variables for which the user has entered a value. */
    givenNames: (run: Deployment): string[] => Object.keys(decryptValues(run)),

    /** Returns whether a deployment already uses these values for its environment variables. */
    has(run: Deployment, given: AppValues): boolean {
      const values = decryptValues(run);
      return Object.entries(given).every(([name, value]) => values[name] === value);
    },

    addValues(runId: string, given: AppValues, earlier = store.read(runId)): Deployment | null {
      const environment = seal(runId, { ...decryptValues(earlier), ...given });
      return store.change(runId, { environment, awaited_names: null });
    },

    /**
     * Stores new values for the next deployment. The version that went live last doesn't get them, even if it is
     * started again.
     */
    saveValuesForNextDeployment(lastLive: Deployment, given: AppValues): Deployment | null {
      const next_environment = seal(lastLive.id, { ...decryptValues(lastLive), ...given });
      const environment_version = lastLive.is_deployed
        ? lastLive.environment_version
        : known.highestVersion(lastLive.project_id) + 1;
      return store.change(lastLive.id, { next_environment, environment_version });
    },

    /**
     * Determines the environment variables of a deployment. Returns null if the user must enter a missing value first.
     */
    async settle(runId: string): Promise<AppEnvironment | null> {
      const declared = await readVariablesFromEnvExample(join(versions, runId));
      const run = store.read(runId);
      // The deployment may have been deleted together with its project.
      if (!run) return null;
      const formerVersion = known.lastLive(run.project_id);
      const declaredNames = declared.map(({ name }) => name);
      const enteredValues = decryptValues(run);
      const values = { ...getKeptValues(formerVersion, declaredNames), ...enteredValues };
      const allValues = { ...(await getAddressVariables(run)), ...values };
      const missing = declared.filter(({ name, isRequired }) => isRequired && !(name in allValues));

      const count = Object.keys(values).length + missing.length;
      if (count > MAX_SECRETS) {
        throw new Error(
          `This app would have ${count} environment variables, but the maximum is ${MAX_SECRETS}. Optional variables count only if they have a value. To make a variable optional, write it as “# NAME=” in .env.example.`,
        );
      }
      if (missing.length > 0) {
        const awaited_names = JSON.stringify(missing.map(({ name }) => name));
        await retryWhileLocked(() => store.change(runId, { awaited_names, attempts: 0 }));
        return null;
      }

      const highestVersion = known.highestVersion(run.project_id);
      const hasNewValues =
        Boolean(formerVersion?.next_environment) || Object.keys(enteredValues).length > 0;
      const canKeepVersion = formerVersion?.environment_version === highestVersion && !hasNewValues;
      const environment_version = canKeepVersion ? highestVersion : highestVersion + 1;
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

    /** Lists the variables of the version that went live last, and whether each of them has a value. */
    async describe(live: Deployment) {
      const declared = live.is_deployed
        ? await readVariablesFromEnvExample(join(versions, live.id))
        : getDeclaredVariables(live);
      const values = decryptValues(live);
      const addedNames = new Set([...Object.keys(values), ...known.addedNames(live.project_id)]);
      for (const { name } of declared) addedNames.delete(name);
      const added = [...addedNames]
        .sort()
        .map((name) => ({ name, isRequired: false, fallback: null }));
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

    /** Deletes the data of apps whose projects were deleted, and the records of files that visitors have uploaded. */
    tidy: (isKnown: (projectId: string) => boolean) =>
      removeFoldersOfDeletedProjects(appData, (name) =>
        isKnown(basename(name, UPLOAD_RECORD_ENDING)),
      ),
  };
}

export type EnvironmentVariableManager = ReturnType<typeof createEnvironmentVariableManager>;
