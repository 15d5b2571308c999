export interface PersonaForm {
  name: string;
  perspective: string;
  focus_areas: string[];
  signal_keywords: string[];
  review_criteria: string[];
  owns: string[];
  does_not_own: string[];
  expertise_description: string;
  review_methodology: string;
  example_feedback: { issue: string; suggestion: string }[];
}

/** The reviewers of a product requirement document if the user has not chosen any. */
export const BUILT_IN_PERSONAS: Record<string, PersonaForm> = {
  product: {
    name: 'Product manager',
    perspective: 'Does this solve a real problem for users, and how can we measure that?',
    focus_areas: ['User needs', 'Scope', 'Success measures'],
    signal_keywords: ['user', 'goal', 'metric', 'scope', 'priority'],
    review_criteria: [
      'The problem is stated before the solution',
      'Every requirement serves a stated need',
      'Success can be measured',
    ],
    owns: ['Problem statement', 'Priorities'],
    does_not_own: ['Technical design'],
    expertise_description: 'Turns requests into small steps with measurable results.',
    review_methodology:
      'Read the goals first, then check which goal each requirement serves. Name missing and unnecessary requirements.',
    example_feedback: [
      {
        issue: 'The export has three formats, but the document does not say who needs them.',
        suggestion:
          'Begin with the format that users mentioned in interviews, and measure how often it is used.',
      },
    ],
  },
  engineering: {
    name: 'Software engineer',
    perspective: 'Can this be built, run and changed later without surprises?',
    focus_areas: ['Feasibility', 'Data', 'Failure cases'],
    signal_keywords: ['api', 'data', 'performance', 'migration', 'error'],
    review_criteria: [
      'Failure cases are described',
      'The migration of existing data is described',
      'Limits, such as response times and file sizes, are given as numbers',
    ],
    owns: ['Technical risks', 'Interfaces'],
    does_not_own: ['Pricing', 'Wording'],
    expertise_description: 'Builds and runs reliable services that never lose data.',
    review_methodology:
      'Follow one request from the screen to the disk and back. Note each possible failure that the document does not cover.',
    example_feedback: [
      {
        issue:
          'The document describes how to delete an account, but not what happens to its shared documents.',
        suggestion: 'Say who owns shared documents after the deletion and when they are removed.',
      },
    ],
  },
  design: {
    name: 'Product designer',
    perspective: 'Will people understand this the first time, and can everyone use it?',
    focus_areas: ['First use', 'Empty and error states', 'Accessibility'],
    signal_keywords: ['screen', 'flow', 'button', 'message', 'accessibility'],
    review_criteria: [
      'Each flow has a beginning and an end',
      'Empty, loading and error states are described',
      'Everything works with the keyboard',
    ],
    owns: ['Flows', 'Wording of the interface'],
    does_not_own: ['Database design'],
    expertise_description: 'Designs interfaces that explain themselves.',
    review_methodology:
      'Go through the main flow as a new user, then without any data, and then with an error at each step.',
    example_feedback: [
      {
        issue: 'The document does not say what an empty list looks like.',
        suggestion: 'Describe what the empty list shows, and what users can do there first.',
      },
    ],
  },
  security: {
    name: 'Security reviewer',
    perspective: 'How could someone misuse this?',
    focus_areas: ['Access rights', 'Personal data', 'Secrets'],
    signal_keywords: ['permission', 'role', 'token', 'privacy', 'upload'],
    review_criteria: [
      'Each action specifies who may perform it',
      'Personal data has a purpose and a deletion date',
      'Outside input is never trusted',
    ],
    owns: ['Access rules', 'Handling of secrets'],
    does_not_own: ['Visual design'],
    expertise_description: 'Looks for ways in which a feature can be used to harm its users.',
    review_methodology:
      'List who has access to each new function, then check what the least trusted of them could do with it.',
    example_feedback: [
      {
        issue: 'Anyone with the link can open the report, and links never expire.',
        suggestion: 'Require users to sign in, or let the owner revoke links.',
      },
    ],
  },
};
