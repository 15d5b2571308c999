import { useState } from 'react';
import { toast } from '../../kit';
import type { SettingsSectionLink } from '../../screen-interfaces';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { openPlanCheckout } from '../billing/open-plan-checkout';
import { useManagedCredits } from '../billing/use-managed-credits';
import {
  includedUsageRemainingPercent,
  type UsageLimitNotice,
  usageLimitNudge,
} from './usage-limit';
import {
  useConnectProviderNudge,
  useShowProviderNudgeAfterFirstPrompt,
} from './use-provider-nudge';

const welcomeKey = (userId: string) => `vostrel.free-plan-welcome.v1.${userId}`;

export interface PlanActions {
  upgrading: boolean;
  /** Called when the user wants to upgrade. Absent if no plan can be bought. */
  onUpgrade?(): void;
  /**
   * Called when the user wants to connect an AI provider. Absent if one is already connected, or if none can be
   * connected.
   */
  onAddAi?(): void;
}

export interface FreePlanWelcome {
  /** The number of websites that can be published with the plan, or null if it is unlimited. */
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
  /** Whether the account has no projects, or null while that is unknown. */
  isWorkspaceEmpty: boolean | null;
  isConversationBusy: boolean;
  isOnHostDesktop: boolean;
  openSettings(section: SettingsSectionLink): void;
}

function useWelcomeSeen(userId: string) {
  const [isSeen, setIsSeen] = useState(
    () => readStoredText(getWindowStorage('localStorage'), welcomeKey(userId)) === 'seen',
  );
  const markFreePlanWelcomeSeen = () => {
    writeStoredText(getWindowStorage('localStorage'), welcomeKey(userId), 'seen');
    setIsSeen(true);
  };
  return { isSeen, markFreePlanWelcomeSeen };
}

/** Returns the notices and suggestions about the user's plan that the sidebar shows. */
export function useAccountNudges(inputs: AccountNudgesInputs): AccountNudges {
  const { userId, isWorkspaceEmpty, isOnHostDesktop, openSettings } = inputs;
  const credits = useManagedCredits();
  const { isSeen, markFreePlanWelcomeSeen } = useWelcomeSeen(userId);
  const provider = useConnectProviderNudge(userId);
  const isConversationBusy = inputs.isConversationBusy && !isOnHostDesktop;
  useShowProviderNudgeAfterFirstPrompt(provider, { isWorkspaceEmpty, isConversationBusy });
  const [upgrading, setUpgrading] = useState(false);

  const plans = credits.billing?.plan_options ?? [];
  const purchasable = plans.flatMap(({ can_purchase, lookup_key }) =>
    can_purchase && lookup_key ? [lookup_key] : [],
  );
  const current = plans.find(({ is_current }) => is_current);
  const isFreePlan = credits.billing?.is_default_plan === true;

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
      toast.error(getFailureMessage(error, 'Could not open checkout.'));
    }
    setUpgrading(false);
  };
  const onUpgrade = () => void upgrade();

  const showsWelcome =
    !isSeen && isFreePlan && purchasable.length > 0 && current?.included_usage === true;
  return {
    freePlanWelcome: showsWelcome
      ? {
          publishedSites: current.features?.deployed_sites ?? null,
          upgrading,
          onContinue: markFreePlanWelcomeSeen,
          onUpgrade,
        }
      : null,
    lowUsageNotice: showsWelcome ? null : usageLimitNudge(credits.summary),
    lowUsageActions: {
      upgrading,
      ...(purchasable.length > 0 && { onUpgrade }),
      ...(provider.canAddAi && { onAddAi: () => openSettings('api-keys') }),
    },
    remainingUsagePercent: includedUsageRemainingPercent(credits.summary),
    isFreePlan,
    // Whether the sidebar suggests connecting an AI provider. If the user has a project but no conversation yet, the
    // chat page does this instead.
    showAiCreditsNudge:
      isWorkspaceEmpty !== null &&
      !isOnHostDesktop &&
      !provider.isHiddenInSidebar &&
      (provider.isShown || (provider.isNeededFirst && isWorkspaceEmpty)),
    onDismissAiCreditsNudge: provider.dismiss,
  };
}
