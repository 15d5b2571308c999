/*
 * Turns the facts about a project and its last sharing check into text for the user. One function
 * explains a disabled share action, the other supplies a menu hint with an optional retry. Both
 * take the first matching case, so the order of their conditions decides the answer.
 */
import {
  type SharingAvailability,
  sharingBlockedReason,
} from '../../projects/sharing/sharing-checks';
import type { Project } from '../../services/cloud/projects/project';

export interface SharingState {
  isChecking: boolean;
  result: SharingAvailability | null;
}

/** Returns why the project can't be shared at the moment, or null if it can. */
export function shareActionDisabledReason(
  project: Project | null,
  { isChecking, result }: SharingState,
): string | null {
  if (!project) return 'Select a project before sharing.';
  // Comes before the check of `shareable`, because a member can't invite people even to a
  // shareable project.
  if (project.access_role === 'member') return 'Only the project owner can invite people.';
  if (isChecking) return 'Wait for the sharing check to finish.';
  if (project.shareable) return null;
  if (result?.status === 'check_failed') {
    return 'Sharing could not be checked. Choose Retry sharing check.';
  }
  return project.path
    ? 'Connect this project to a shareable source, then try again.'
    : "This project's files are unavailable on this computer.";
}

export function getSharingHint(
  project: Project,
  { isChecking, result }: SharingState,
  menu: 'header' | 'selector',
): { reason: string; canRetry: boolean } | null {
  if (project.shareable && project.access_role !== 'member') return null;
  // The selector keeps an earlier failure visible during a new check.
  if (menu === 'header' && isChecking) return null;
  const blockedReason = sharingBlockedReason(project);
  if (blockedReason) return { reason: blockedReason, canRetry: false };
  if (!result || result.status === 'available' || !result.reason) return null;
  return { reason: result.reason, canRetry: result.status === 'check_failed' };
}
