/**
 * Sizes for the window in normal use and during onboarding.
 */
export const APP_MIN_WIDTH = 1200;
export const APP_MIN_HEIGHT = 640;
export const APP_DEFAULT_HEIGHT = 800;
export const ONBOARDING_WINDOW_WIDTH = 960;
export const ONBOARDING_WINDOW_HEIGHT = 720;
