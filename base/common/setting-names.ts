/** Every setting of the environment that build, start script and application must name alike. */
export const SETTING = {
  /** "development" or "test"; anything else is production behaviour. */
  runMode: 'VOSTREL_RUN_MODE',
  /** "1" in a packaged application, "0" otherwise; every child process sees it. */
  packaged: 'VOSTREL_PACKAGED',
  developerTools: 'VOSTREL_DEVELOPER_TOOLS',
  developmentServerUrl: 'VOSTREL_DEV_SERVER_URL',
  userDataPath: 'VOSTREL_USER_DATA_PATH',
  /** "1" for a start that only brings its command line to the application that runs already. */
  handOverOnly: 'VOSTREL_HAND_OVER_ONLY',
  /** The script that started the application and brought what it needs; absent without one. */
  startScript: 'VOSTREL_START_SCRIPT',
  /** When a build last changed the application, as a timestamp in milliseconds; set by the start script. */
  builtAt: 'VOSTREL_BUILT_AT',

  /** Programs and data that the main process finds for the agent runtime; absent when not found. */
  gitPath: 'VOSTREL_GIT_BIN',
  ripgrepPath: 'VOSTREL_RIPGREP_BIN',
  stackCatalogPath: 'VOSTREL_STACK_CATALOG_PATH',

  apiUrl: 'VOSTREL_API_URL',
  websocketUrl: 'VOSTREL_WS_URL',
  centrifugoWebsocketUrl: 'VOSTREL_CENTRIFUGO_WS_URL',
  /** Where the local cloud service is told that the application needs it; absent for any other. */
  cloudLeaseUrl: 'VOSTREL_CLOUD_LEASE_URL',
  /** By the key in this file it knows the application as its own user's; absent for any other. */
  cloudKeyFile: 'VOSTREL_CLOUD_KEY_FILE',
  /** Where the local cloud service keeps the logs that users share; without it, it takes none. */
  diagnosticsFolder: 'VOSTREL_DIAGNOSTICS_FOLDER',
  applicationEnvironment: 'VOSTREL_APP_ENVIRONMENT',
  analyticsEnabled: 'VOSTREL_ANALYTICS_ENABLED',
  analyticsHost: 'VOSTREL_ANALYTICS_HOST',
  analyticsKey: 'VOSTREL_ANALYTICS_KEY',
  analyticsDebug: 'VOSTREL_ANALYTICS_DEBUG',
  supportWidgetEnabled: 'VOSTREL_SUPPORT_WIDGET_ENABLED',
  supportWidgetId: 'VOSTREL_SUPPORT_WIDGET_ID',
  /** What comes before the id in the address of the widget's script. */
  supportWidgetScriptUrl: 'VOSTREL_SUPPORT_WIDGET_SCRIPT_URL',
  webFontStylesOrigin: 'VOSTREL_WEB_FONT_STYLES_ORIGIN',
  webFontFilesOrigin: 'VOSTREL_WEB_FONT_FILES_ORIGIN',
  /** Further domains under which the service shows previews of cloud sandboxes, with commas between. */
  cloudPreviewDomains: 'VOSTREL_CLOUD_PREVIEW_DOMAINS',
  objectStorageOrigin: 'VOSTREL_OBJECT_STORAGE_ORIGIN',
  githubHost: 'VOSTREL_GITHUB_HOST',
  checkoutHost: 'VOSTREL_CHECKOUT_HOST',
  billingPortalHost: 'VOSTREL_BILLING_PORTAL_HOST',
  githubApiUrl: 'VOSTREL_GITHUB_API_URL',
  /** Where GitHub signs devices in; the host's own when left out. */
  githubLoginUrl: 'VOSTREL_GITHUB_LOGIN_URL',
  /** The user's own GitHub App; without its id, the local cloud service connects none. */
  githubAppClientId: 'VOSTREL_GITHUB_APP_CLIENT_ID',
  githubAppSlug: 'VOSTREL_GITHUB_APP_SLUG',
  /** What comes before a repository's full name when it is cloned; the host's own when left out. */
  githubCloneUrl: 'VOSTREL_GITHUB_CLONE_URL',

  /** What the addresses of the agents' programs begin with that a package fetches. */
  providerRuntimeDownloads: 'VOSTREL_PROVIDER_RUNTIME_DOWNLOADS',

  /** As the sign-in services know this application; without one, its sign-in is not offered. */
  codexOAuthClientId: 'VOSTREL_CODEX_OAUTH_CLIENT_ID',
  /** The port that is registered for an id of one's own; 0 for any that is free. */
  codexOAuthPort: 'VOSTREL_CODEX_OAUTH_PORT',
  googleDriveClientId: 'VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_ID',
  googleDriveClientSecret: 'VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_SECRET',

  /** Other addresses than the usual ones of the services that the user's accounts are with. */
  codexOAuthIssuer: 'VOSTREL_CODEX_OAUTH_ISSUER',
  chatGptUrl: 'VOSTREL_CHATGPT_URL',
  openRouterSite: 'VOSTREL_OPENROUTER_SITE',
  googleSignInUrl: 'VOSTREL_GOOGLE_SIGN_IN_URL',
  googleTokenUrl: 'VOSTREL_GOOGLE_TOKEN_URL',
  googleApiUrl: 'VOSTREL_GOOGLE_API_URL',
} as const;

export const APPLICATION_ID = 'app.vostrel.desktop';

export const DEV_API_BASE_FALLBACK = 'http://localhost:8000';
export const DEV_WEBSOCKET_FALLBACK = 'ws://localhost:8000';
export const DEV_CENTRIFUGO_FALLBACK = 'ws://localhost:8001/connection/websocket';
export const DEV_SERVER_FALLBACK = 'http://127.0.0.1:5174';

export type Environment = Record<string, string | undefined>;

export const isDevelopmentRun = (env: Environment) => env[SETTING.runMode] === 'development';
