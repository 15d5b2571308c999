import { useState } from 'react';
import { toast } from '../../kit';
import type { SettingsSectionLink } from '../../regions';
import { failureText } from '../../services/cloud/errors/failure-text';
import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';
import { openPlanCheckout } from '../billing/open-plan-checkout';
import { useManagedCredits } from '../billing/use-managed-credits';
import { useProviderConfig } from '../use-provider-config';
import {
  type CreditsNudgeState,
  nextCreditsNudgeState,
  readCreditsNudgeState,
  writeCreditsNudgeState,
} from './credits-nudge';
import {
  includedUsageRemainingPercent,
  type UsageLimitNotice,
  usageLimitNudge,
} from './usage-limit';

const CONNECTION_METHODS = ['chatgpt', 'openrouter', 'api_key'];
const welcomeKey = (userId: string) => `vostrel.free-plan-welcome.v1.${userId}`;

export interface PlanActions {
  upgrading: boolean;
  /** Absent while nothing can be bought. */
  onUpgrade?(): void;
  /** Absent while an AI provider is connected, or none can be. */
  onAddAi?(): void;
}

export interface FreePlanWelcome {
  /** How many websites the plan lets one publish; null for any number. */
  publishedSites: number | null;
  upgrading: boolean;
  onContinue(): void;
  onUpgrade(): void;
}

export interface AccountNudges {
  freePlanWelcome: FreePlanWelcome | null;
  lowUsageNotice: UsageLimitNotice | null;
  lowUsageActions: PlanActions;
  remainingUsagePercent: number | null;
  isFreePlan: boolean;
  showAiCreditsNudge: boolean;
  onDismissAiCreditsNudge(): void;
}

interface AccountNudgesInputs {
  userId: string;
  /** The account has no project at all. */
  isWorkspaceEmpty: boolean | null;
  isConversationBusy: boolean;
  openSettings(section: SettingsSectionLink): void;
}

function useWelcomeSeen(userId: string) {
  const [isSeen, setIsSeen] = useState(
    () => readStored(windowStorage('localStorage'), welcomeKey(userId)) === 'seen',
  );
  const markFreePlanWelcomeSeen = () => {
    writeStored(windowStorage('localStorage'), welcomeKey(userId), 'seen');
    setIsSeen(true);
  };
  return { isSeen, markFreePlanWelcomeSeen };
}

function useCreditsNudge({ userId, isWorkspaceEmpty, isConversationBusy }: AccountNudgesInputs) {
  const [state, setState] = useState(() => readCreditsNudgeState(userId));
  const take = (next: CreditsNudgeState) => {
    writeCreditsNudgeState(userId, next);
    setState(next);
  };
  if (!state && isWorkspaceEmpty) take({ status: 'eligible', dismissals: 0 });
  if (state?.status === 'eligible' && isConversationBusy) take({ ...state, status: 'shown' });
  return {
    isShown: state?.status === 'shown',
    dismiss: () => state && take(nextCreditsNudgeState(state)),
  };
}

/** What the sidebar tells a user of their plan. Another account has nudges of its own. */
export function useAccountNudges(inputs: AccountNudgesInputs): AccountNudges {
  const { userId, openSettings } = inputs;
  const credits = useManagedCredits();
  const { readiness } = useProviderConfig();
  const { isSeen, markFreePlanWelcomeSeen } = useWelcomeSeen(userId);
  const creditsNudge = useCreditsNudge(inputs);
  const [upgrading, setUpgrading] = useState(false);

  const plans = credits.billing?.plan_options ?? [];
  const purchasable = plans.flatMap(({ can_purchase, lookup_key }) =>
    can_purchase && lookup_key ? [lookup_key] : [],
  );
  const current = plans.find(({ is_current }) => is_current);
  const isFreePlan = credits.billing?.is_default_plan === true;

  const { claude, codex } = readiness?.machine ?? {};
  const isAiMissing =
    readiness !== null && !readiness.conversation_ready && !claude?.valid && !codex?.valid;
  const isConnectionOffered =
    readiness?.available_connection_methods?.some((method) =>
      CONNECTION_METHODS.includes(method),
    ) ?? false;
  const canAddAi = isAiMissing && isConnectionOffered;

  const upgrade = async () => {
    const [only, ...others] = purchasable;
    if (!only || upgrading) return;
    if (others.length > 0) {
      markFreePlanWelcomeSeen();
      openSettings('billing');
      return;
    }
    setUpgrading(true);
    try {
      await openPlanCheckout(only);
      markFreePlanWelcomeSeen();
    } catch (error) {
      toast.error(failureText(error, 'Could not open checkout.'));
    }
    setUpgrading(false);
  };
  const onUpgrade = () => void upgrade();

  const isWelcomed =
    !isSeen && isFreePlan && purchasable.length > 0 && current?.included_usage === true;
  return {
    freePlanWelcome: isWelcomed
      ? {
          publishedSites: current.features?.deployed_sites ?? null,
          upgrading,
          onContinue: markFreePlanWelcomeSeen,
          onUpgrade,
        }
      : null,
    lowUsageNotice: isWelcomed ? null : usageLimitNudge(credits.summary),
    lowUsageActions: {
      upgrading,
      ...(purchasable.length > 0 && { onUpgrade }),
      ...(canAddAi && { onAddAi: () => openSettings('api-keys') }),
    },
    remainingUsagePercent: includedUsageRemainingPercent(credits.summary),
    isFreePlan,
    showAiCreditsNudge: creditsNudge.isShown && canAddAi,
    onDismissAiCreditsNudge: creditsNudge.dismiss,
  };
}
