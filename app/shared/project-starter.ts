/** The templates for new projects. "scratch" is an empty folder; the others contain a working web app. */
export const PROJECT_STARTERS = ['nextjs', 'vite-fastapi', 'scratch'] as const;

export type ProjectStarter = (typeof PROJECT_STARTERS)[number];
