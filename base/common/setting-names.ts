/** The names of all environment variables that the build, the start script and the application share. */
export const SETTING = {
  /** "development" or "test". Any other value means production. */
  runMode: 'VOSTREL_RUN_MODE',
  /** "1" in a packaged application, and "0" otherwise. All child processes inherit it. */
  packaged: 'VOSTREL_PACKAGED',
  developerTools: 'VOSTREL_DEVELOPER_TOOLS',
  developmentServerUrl: 'VOSTREL_DEV_SERVER_URL',
  userDataPath: 'VOSTREL_USER_DATA_PATH',
  /** "1" if this process only passes its command line to the application that is already running, and then exits. */
  handOverOnly: 'VOSTREL_HAND_OVER_ONLY',
  /** The path of the script that started the application, so that a link can start it in the same way. */
  startScript: 'VOSTREL_START_SCRIPT',
  /** When a build last changed the application, in milliseconds since 1970. The start script sets it. */
  builtAt: 'VOSTREL_BUILT_AT',

  /**
   * The environment variables that tell the agent runtime the paths of programs and data. The variable for a missing
   * program isn't set.
   */
  gitPath: 'VOSTREL_GIT_BIN',
  ripgrepPath: 'VOSTREL_RIPGREP_BIN',
  stackCatalogPath: 'VOSTREL_STACK_CATALOG_PATH',

  apiUrl: 'VOSTREL_API_URL',
  websocketUrl: 'VOSTREL_WS_URL',
  centrifugoWebsocketUrl: 'VOSTREL_CENTRIFUGO_WS_URL',
  /**
   * The URL that the application requests regularly to keep the local cloud service running. Not set for other cloud
   * services.
   */
  cloudLeaseUrl: 'VOSTREL_CLOUD_LEASE_URL',
  /**
   * The path of a file that contains a key. If the cloud service runs on this computer, the application uses the key to
   * prove to it that both belong to the same user. Not set for cloud services that run elsewhere.
   */
  cloudKeyFile: 'VOSTREL_CLOUD_KEY_FILE',
  /**
   * The folder in which the local cloud service stores the logs that users share. Without it, the service accepts no
   * logs.
   */
  diagnosticsFolder: 'VOSTREL_DIAGNOSTICS_FOLDER',
  applicationEnvironment: 'VOSTREL_APP_ENVIRONMENT',
  analyticsEnabled: 'VOSTREL_ANALYTICS_ENABLED',
  analyticsHost: 'VOSTREL_ANALYTICS_HOST',
  analyticsKey: 'VOSTREL_ANALYTICS_KEY',
  analyticsDebug: 'VOSTREL_ANALYTICS_DEBUG',
  supportWidgetEnabled: 'VOSTREL_SUPPORT_WIDGET_ENABLED',
  supportWidgetId: 'VOSTREL_SUPPORT_WIDGET_ID',
  /** The URL of the support widget's script, without the widget's ID at the end. */
  supportWidgetScriptUrl: 'VOSTREL_SUPPORT_WIDGET_SCRIPT_URL',
  webFontStylesOrigin: 'VOSTREL_WEB_FONT_STYLES_ORIGIN',
  webFontFilesOrigin: 'VOSTREL_WEB_FONT_FILES_ORIGIN',
  /** Additional domains on which the cloud service shows previews of cloud sandboxes, separated by commas. */
  cloudPreviewDomains: 'VOSTREL_CLOUD_PREVIEW_DOMAINS',
  objectStorageOrigin: 'VOSTREL_OBJECT_STORAGE_ORIGIN',
  githubHost: 'VOSTREL_GITHUB_HOST',
  checkoutHost: 'VOSTREL_CHECKOUT_HOST',
  billingPortalHost: 'VOSTREL_BILLING_PORTAL_HOST',
  githubApiUrl: 'VOSTREL_GITHUB_API_URL',
  /** The base URL for GitHub's device flow, if it isn't on the usual host. */
  githubLoginUrl: 'VOSTREL_GITHUB_LOGIN_URL',
  /** The client ID of the user's own GitHub App. Without it, the local cloud service can't connect to a GitHub App. */
  githubAppClientId: 'VOSTREL_GITHUB_APP_CLIENT_ID',
  githubAppSlug: 'VOSTREL_GITHUB_APP_SLUG',
  /** The base URL for cloning repositories from GitHub. */
  githubCloneUrl: 'VOSTREL_GITHUB_CLONE_URL',

  /** The base URL for downloading the programs of coding agents, such as Claude Code. */
  providerRuntimeDownloads: 'VOSTREL_PROVIDER_RUNTIME_DOWNLOADS',

  /**
   * The client IDs that identify this application when users sign in to other services. If a service's ID is missing,
   * the application doesn't offer to sign in there.
   */
  codexOAuthClientId: 'VOSTREL_CODEX_OAUTH_CLIENT_ID',
  /** The port of the redirect URI that is registered for a custom client ID, or 0 for any free port. */
  codexOAuthPort: 'VOSTREL_CODEX_OAUTH_PORT',
  googleDriveClientId: 'VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_ID',
  googleDriveClientSecret: 'VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_SECRET',

  /** Override the URLs of external services that users sign in to, such as ChatGPT and Google. */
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
