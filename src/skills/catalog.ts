/** A starter skill. */
export interface CatalogSkill {
  /**
   * Becomes the title and the `name:` line of the text, and the task as well once its hyphens are
   * spaces. Lower-case words joined by hyphens suit all three.
   */
  name: string;
  /**
   * Goes into the head as it stands. `withCategory` can replace that line later without touching
   * the rest.
   */
  category: string;
  icon: string;
  /**
   * Must stay on one line, for `headOf` reads a value only up to the line's end. A colon inside
   * does no harm: "Audit UI for a11y: contrast, labels, keyboard, ARIA." comes back whole. A quote
   * at either end would be lost in reading.
   */
  description: string;
}

/** The only skills that the page can install: it sends a name, and the text comes from here. */
export const SKILL_MARKET: readonly CatalogSkill[] = [
  {
    name: 'code-reviewer',
    category: 'Quality',
    icon: '🔍',
    description: 'Review a diff for bugs, security and style, ranked by severity.',
  },
  {
    name: 'test-writer',
    category: 'Quality',
    icon: '🧪',
    description: 'Write focused unit/integration tests for the current change.',
  },
  {
    name: 'refactorer',
    category: 'Quality',
    icon: '♻\uFE0F',
    description: 'Refactor a symbol safely, updating only real callers.',
  },
  {
    name: 'security-auditor',
    category: 'Security',
    icon: '🛡\uFE0F',
    description: 'Audit code for injection, secrets, authz and unsafe I/O.',
  },
  {
    name: 'doc-writer',
    category: 'Docs',
    icon: '📝',
    description: 'Generate clear README / API docs from the codebase.',
  },
  {
    name: 'commit-writer',
    category: 'Git',
    icon: '🔖',
    description: 'Write a concise conventional-commit message from the diff.',
  },
  {
    name: 'debugger',
    category: 'Quality',
    icon: '🐛',
    description: 'Reproduce a bug, find root cause, propose a minimal fix.',
  },
  {
    name: 'perf-profiler',
    category: 'Performance',
    icon: '⚡',
    description: 'Find hot paths and propose targeted performance fixes.',
  },
  {
    name: 'api-designer',
    category: 'Design',
    icon: '🧩',
    description: 'Design clean REST/RPC endpoints with types and error contracts.',
  },
  {
    name: 'sql-optimizer',
    category: 'Performance',
    icon: '🗃\uFE0F',
    description: 'Analyze slow queries, propose indexes and rewrites.',
  },
  {
    name: 'accessibility-checker',
    category: 'Quality',
    icon: '♿',
    description: 'Audit UI for a11y: contrast, labels, keyboard, ARIA.',
  },
  {
    name: 'i18n-translator',
    category: 'Docs',
    icon: '🌐',
    description: 'Extract strings and produce consistent translations.',
  },
  {
    name: 'changelog-writer',
    category: 'Git',
    icon: '📰',
    description: 'Summarize merged changes into a clean CHANGELOG entry.',
  },
  {
    name: 'dependency-auditor',
    category: 'Security',
    icon: '📦',
    description: 'Flag vulnerable/outdated dependencies with safe upgrades.',
  },
  {
    name: 'migration-planner',
    category: 'Design',
    icon: '🚚',
    description: 'Plan schema/code migrations with rollback steps.',
  },
  {
    name: 'error-explainer',
    category: 'Quality',
    icon: '🚨',
    description: 'Decode a stack trace / error and point at the fix.',
  },
  {
    name: 'pr-describer',
    category: 'Git',
    icon: '📬',
    description: 'Write a clear PR title + description from the branch diff.',
  },
  {
    name: 'regex-builder',
    category: 'Utilities',
    icon: '🔤',
    description: 'Craft and explain a safe regex for the given pattern.',
  },
  {
    name: 'data-modeler',
    category: 'Design',
    icon: '📊',
    description: 'Model entities/relations and generate the schema.',
  },
  {
    name: 'ux-copywriter',
    category: 'Docs',
    icon: '✍\uFE0F',
    description: 'Rewrite UI copy to be clear, short and consistent.',
  },
];

/**
 * Builds the whole `SKILL.md` of a catalog entry, with the four keys that `headOf` reads back.
 * Nothing is escaped, so a line break in a field would cut its value short or start another key.
 */
export function catalogText({ name, category, icon, description }: CatalogSkill): string {
  // `sql-optimizer` gives "sql optimizer", which ends up in "when the task calls for sql
  // optimizer".
  const task = name.replaceAll('-', ' ');
  // The dashes follow the backtick directly because a head counts only at the very start of a
  // text; a line break before them would leave the skill without one.
  return `---
name: ${name}
description: ${description}
category: ${category}
icon: ${icon}
---

# ${name}

${description}

Use this skill when the task calls for ${task}. Be surgical, verify your work, and never fabricate results.
`;
}
