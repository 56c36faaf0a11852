import type { ActivityItem } from './activity-bar'
import { activityIcons } from './activity-icons'

/** The activity bar's standard items, from top to bottom. Each is disabled until a feature adds it. */
export const activities = {
  explorer: { id: 'explorer', title: 'Explorer', icon: activityIcons.explorer },
  search: { id: 'search', title: 'Search', icon: activityIcons.search },
  projects: { id: 'projects', title: 'Projects', icon: activityIcons.projects },
  testing: { id: 'testing', title: 'Testing', icon: activityIcons.testing },
  sourceControl: { id: 'source-control', title: 'Source Control', icon: activityIcons.sourceControl },
  chat: { id: 'chat', title: 'AI Chat', icon: activityIcons.chat },
  settings: { id: 'settings', title: 'Settings', icon: activityIcons.settings },
} satisfies Record<string, ActivityItem>
