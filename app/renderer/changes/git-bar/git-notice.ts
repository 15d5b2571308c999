import type { BannerAction } from '../../kit';

/** Something about the chat's checkout that is said over the prompt. */
export interface GitNotice {
  message: string;
  tone: 'error' | 'warning' | 'info';
  action?: BannerAction;
}
