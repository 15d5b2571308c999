import { useCallback, useEffect, useState } from 'react';
import type { EnvironmentInventory } from '../../../services/cloud/deployments/app-environment';
import {
  deploymentsApi,
  type EnvironmentChange,
} from '../../../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../../../services/cloud/errors/failure-text';

export interface EnvironmentVariablesInputs {
  projectId: string;
  /** When this value changes, the variables are loaded again. */
  revision: string;
  /** Whether the tab is visible. If not, nothing is loaded. */
  isShown: boolean;
  onUpdateQueued(): void;
}

const UNVERIFIED =
  'The environment variables were not saved, because Vostrel doesn’t know their current values. Publish a new version, then try again.';

/** Loads the environment of a published app, and returns functions for changing it. */
export function useEnvironmentVariables(inputs: EnvironmentVariablesInputs) {
  const { projectId, revision, isShown, onUpdateQueued } = inputs;
  const [inventory, setInventory] = useState<EnvironmentInventory | null>(null);
  const [isLoading, setIsLoading] = useState(true);
  const [loadError, setLoadError] = useState<string | null>(null);
  const [isSaving, setIsSaving] = useState(false);
  const [saveError, setSaveError] = useState<string | null>(null);
  const [isQueued, setIsQueued] = useState(false);
  const [isKept, setIsKept] = useState(false);

  const load = useCallback(
    async (signal?: AbortSignal): Promise<void> => {
      setIsLoading(true);
      setLoadError(null);
      try {
        const loadedEnvironment = await deploymentsApi.environment(projectId, signal);
        if (signal?.aborted) return;
        setInventory(loadedEnvironment);
        setIsQueued(false);
      } catch (error) {
        if (signal?.aborted) return;
        setLoadError(getFailureMessage(error, 'Could not load environment settings.'));
      }
      setIsLoading(false);
    },
    [projectId],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: must load again whenever `revision` changes
  useEffect(() => {
    if (!isShown) return;
    const controller = new AbortController();
    void load(controller.signal);
    return () => controller.abort();
  }, [load, revision, isShown]);

  /** Saves new values, and returns whether that succeeded. */
  async function save(change: Omit<EnvironmentChange, 'baseVersion'>): Promise<boolean> {
    const baseVersion = inventory?.verifiedVersion;
    if (isSaving) return false;
    if (baseVersion === undefined) {
      setSaveError(UNVERIFIED);
      return false;
    }
    setIsSaving(true);
    setSaveError(null);
    try {
      const saved = await deploymentsApi.updateEnvironment(projectId, { baseVersion, ...change });
      setIsQueued(saved.deployment !== null);
      setIsKept(saved.deployment === null);
      if (!saved.deployment) await load();
      return true;
    } catch (error) {
      setSaveError(getFailureMessage(error, 'Could not update the environment.'));
      return false;
    } finally {
      setIsSaving(false);
      // Call this even after an error, because the service may have saved the variables and started a deployment
      // anyway.
      onUpdateQueued();
    }
  }
  return {
    inventory,
    isLoading,
    loadError,
    load,
    isQueued,
    isKept,
    isSaving,
    saveError,
    save,
    clearSaveError: () => setSaveError(null),
  };
}
