import type { BannerAction } from '../../kit';

/** A message about the chat's checkout, which is shown above the composer. */
export interface GitNotice {
  message: string;
  tone: 'error' | 'warning' | 'info';
  action?: BannerAction;
}
