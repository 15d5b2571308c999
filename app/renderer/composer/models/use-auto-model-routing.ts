import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { createFence } from '../../../../base/common/fence';
import type { AutoChoice, RoutingRequest } from '../../conversation/sending/submission-inputs';
import { useLatest } from '../../kit/use-latest';
import { getRetryInterval } from '../../services/cloud/account-query-client';
import {
  hasCredentialsForCatalogModel,
  type ModelSelection,
  modelSelectionKey,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { ApiResponseError } from '../../services/session/api-error';
import { logStructured } from '../../services/session/structured-log';
import {
  type AutoAvailabilityCheck,
  CLASSIFIER,
  getAutomaticModelSelectionStatus,
} from './auto-model-access';
import { type AutoAvailability, fetchAutoAvailability, requestAutoChoice } from './auto-requests';
import type { AutoRouteOption } from './auto-route-option';
import {
  type ModelSelectionMode,
  readRoutingIntent,
  saveAutoModelState,
  storeRoutingIntent,
  subscribeToModelSelectionMode,
  wasAutoModelSelectionActive,
} from './routing-intent';

const LOG = '[local-model-routing]';
const RECHECK_MS = 60_000;
const QUERY_KEY = ['auto-availability'];

const STALE_CHOICE =
  'Model changed while Auto was choosing. Send again with your current selection.';
const OTHER_CLASSIFIER =
  'Auto classifier changed during admission. Send again with your current selection.';
const TURNED_OFF = 'Auto was turned off. Send again to use your selected model.';

interface AutoRoutingInputs {
  accountId: string;
  modelSelection: ModelSelection;
  availableProviders: ProviderAvailability;
  arePreferencesResolved: boolean;
  /** Saves the model of the chat. */
  saveSelection(selection: ModelSelection): void;
}

interface AutoModelRouting {
  /** The model picker's entry “Auto”. Missing if the account doesn't have Auto. */
  option?: AutoRouteOption;
  /** Returns the model for a prompt: the one that the user has chosen or, with “Auto”, one that the service chooses. */
  resolve(request: RoutingRequest): Promise<AutoChoice | ModelSelection>;
  /** Whether it is known if “Auto” is active. With “Auto”, the service chooses the model for each prompt. */
  settled: boolean;
  selectManual(): void;
}

const isRefusal = (error: unknown, status: number, code?: string) =>
  error instanceof ApiResponseError && error.status === status && (!code || error.code === code);

/**
 * Asks the cloud service whether it can choose models automatically for this account. Returns "off" if the account
 * doesn't have this feature, which is called “Auto”.
 */
async function checkAuto(
  selection: ModelSelection,
  signal: AbortSignal,
): Promise<AutoAvailability | 'off'> {
  try {
    const response = await fetchAutoAvailability(selection, signal);
    logStructured(`${LOG} availability`, {
      available: response.available,
      fundingKind: response.funding_kind,
      eligibleModelIds: response.eligible_model_ids,
    });
    return response;
  } catch (error) {
    if (isRefusal(error, 404)) return 'off';
    throw error;
  }
}

/**
 * Returns whether the service can choose models for this account. Caches the result, but requests it again after a
 * failure.
 */
async function checkNow(
  client: QueryClient,
  selection: ModelSelection,
): Promise<AutoAvailabilityCheck> {
  const { data, status } = client.getQueryState<AutoAvailability | 'off'>(QUERY_KEY) ?? {};
  if (data === 'off') return { answer: data };
  try {
    const response = await client.fetchQuery({
      queryKey: QUERY_KEY,
      queryFn: ({ signal }) => checkAuto(selection, signal),
      staleTime: status === 'error' ? 0 : Infinity,
    });
    return { answer: response };
  } catch (error) {
    return { error: error as Error };
  }
}

/** Asks the cloud service to choose the model for a prompt. */
async function chooseModel(
  request: RoutingRequest,
  selection: ModelSelection,
): Promise<AutoChoice> {
  const { conversationId, commandId } = request;
  try {
    const choice = await requestAutoChoice(request, selection, CLASSIFIER);
    logStructured(`${LOG} choice received`, {
      conversationId,
      commandId,
      modelId: choice.model_selection.model_id,
      effort: choice.model_selection.effort,
      effortLevel: choice.effort_level,
      category: choice.category,
      confidence: choice.confidence,
      fundingKind: choice.funding_kind,
      fundingPreference: choice.funding_preference,
      billingBasis: choice.billing_basis,
      paidPriceComparison: choice.paid_price_comparison,
      credentialProvider: choice.credential_provider,
      eligibleModelIds: choice.eligible_model_ids,
    });
    return choice;
  } catch (error) {
    const { name, status } = error as Partial<ApiResponseError>;
    logStructured(`${LOG} choice failed`, { conversationId, errorType: name, status }, 'warn');
    throw error;
  }
}

/** Manages the choice “Auto”, with which the service chooses the model for each prompt. */
export function useAutoModelRouting(inputs: AutoRoutingInputs): AutoModelRouting {
  const { accountId, modelSelection, availableProviders, arePreferencesResolved } = inputs;
  const client = useQueryClient();
  const { data, error, isFetched } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: ({ signal }) => checkAuto(modelSelection, signal),
    refetchInterval: (query) =>
      getRetryInterval(query) || (query.state.data === 'off' ? false : RECHECK_MS),
    refetchOnWindowFocus: 'always',
  });
  // The IDs of the models that the user can use, joined to one string. When this string changes, the effect below
  // checks again whether Auto is available.
  const usableModels = availableProviders.model_catalog
    .filter((entry) => hasCredentialsForCatalogModel(entry, availableProviders))
    .map(({ model_id }) => model_id)
    .join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: must check again whenever other models can be used
  useEffect(() => {
    void client.refetchQueries({ queryKey: QUERY_KEY }, { cancelRefetch: false });
  }, [client, usableModels]);

  // An object instead of a string, so that React notices a new choice even if it equals the previous one.
  const [routing, setRouting] = useState(() => ({ intent: readRoutingIntent(accountId) }));
  useEffect(
    () => subscribeToModelSelectionMode(accountId, (intent) => setRouting({ intent })),
    [accountId],
  );
  const latest = useLatest({ ...inputs, routing });
  const choose = useCallback(
    (intent: ModelSelectionMode) => storeRoutingIntent(accountId, intent),
    [accountId],
  );

  const { isOffered, disabledReason } = getAutomaticModelSelectionStatus(
    error && data !== 'off' ? { error } : data ? { answer: data } : null,
  );
  const isManual = routing.intent === 'manual';
  // Whether “Auto” was shown last time. Until the service says whether “Auto” is available, the picker shows the same
  // as last time.
  const [wasShown] = useState(() => wasAutoModelSelectionActive(accountId));
  const isActive = !isManual && (isFetched ? isOffered && !disabledReason : wasShown === true);
  const isAwaited = !isManual && !isFetched && wasShown === null;
  useEffect(() => {
    if (isFetched) saveAutoModelState(accountId, isActive);
  }, [accountId, isFetched, isActive]);
  const option = useMemo((): AutoRouteOption | undefined => {
    if (!isOffered) return undefined;
    return {
      active: isActive,
      isAwaited,
      label: 'Auto',
      classifier: CLASSIFIER,
      classifierOptions:
        data && data !== 'off'
          ? data.classifier_options?.filter(({ id }) => id === CLASSIFIER)
          : undefined,
      onSelect: () => choose('auto'),
      onEffortChange: arePreferencesResolved
        ? (selection) => latest().saveSelection(selection)
        : undefined,
      disabledReason,
    };
  }, [
    isOffered,
    isActive,
    isAwaited,
    disabledReason,
    data,
    arePreferencesResolved,
    choose,
    latest,
  ]);

  return {
    option,
    settled: isManual || isFetched,
    selectManual: () => choose('manual'),
    async resolve(request) {
      const check = isManual ? null : await checkNow(client, latest().modelSelection);
      const { isOffered, refusal } = getAutomaticModelSelectionStatus(check);
      const { modelSelection: selection, routing } = latest();
      if (!isOffered || routing.intent === 'manual') return selection;
      if (refusal) throw new Error(refusal);
      const { conversationId, commandId, queuedBehind } = request;
      if (queuedBehind) {
        const { model_id: modelId, effort } = queuedBehind;
        const facts = { conversationId, commandId, modelId, effort };
        logStructured(`${LOG} queued prompt keeps the running model`, facts);
        return queuedBehind;
      }
      const isCurrent = createFence(
        () => latest().routing,
        () => modelSelectionKey(latest().modelSelection),
      );
      const choice = await chooseModel(request, selection).catch((error) => {
        if (!isRefusal(error, 404, 'auto_routing_disabled')) throw error;
        client.setQueryData(QUERY_KEY, 'off');
        throw new Error(TURNED_OFF);
      });
      if (!isCurrent()) throw new Error(STALE_CHOICE);
      if (choice.routing_classifier !== CLASSIFIER) throw new Error(OTHER_CLASSIFIER);
      return choice;
    },
  };
}
