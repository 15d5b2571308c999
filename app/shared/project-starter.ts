/** What a new project can begin with; "scratch" is an empty folder, the others bring a running page. */
export const PROJECT_STARTERS = ['nextjs', 'vite-fastapi', 'scratch'] as const;

export type ProjectStarter = (typeof PROJECT_STARTERS)[number];
