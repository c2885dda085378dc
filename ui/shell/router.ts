import { type Component, h } from 'vue'
import { createRouter, createWebHashHistory, type RouteRecordRaw } from 'vue-router'
import { useUserStore } from '../stores/user'
import { isOnboardingDone } from './set-up-check'
import WaitingPage from './WaitingPage.vue'

export { resetOnboardingCache } from './set-up-check'

/** A slow check lets a navigation through; its answer decides the next one. */
const GUARD_PATIENCE = 2500

/** Open whether or not the terminal is set up. */
const withoutSetUp = [
  '/onboarding',
  '/reinstall-choice',
  '/agreement',
  '/privacy',
  '/forgot-password',
  '/support',
]

declare module 'vue-router' {
  interface RouteMeta {
    public?: boolean
    requireAuth?: boolean
  }
}

type Loads = () => Promise<Component>

const page = (path: string, name: string, component: Loads): RouteRecordRaw => ({
  path,
  name,
  component,
  meta: { public: true },
})
const ownPage = (path: string, name: string, component: Loads): RouteRecordRaw => ({
  path,
  name,
  component,
  meta: { requireAuth: true },
})

/** Stands in the place of a page that is still to come, with its name. */
const toCome = (name: string) => async () => () => h(WaitingPage, { text: name })

export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    {
      path: '/',
      name: 'Layout',
      component: () => import('./WindowLayout.vue'),
      redirect: '/print',
      children: [
        page('onboarding', 'Onboarding', toCome('Onboarding')),
        page('reinstall-choice', 'ReinstallChoice', toCome('ReinstallChoice')),
        page('print', 'Print', toCome('Print')),
        ownPage('settings', 'Settings', toCome('Settings')),
        ownPage('profile', 'Profile', toCome('Profile')),
        page('login', 'Login', toCome('Login')),
        page('register', 'Register', toCome('Register')),
        page('support', 'Support', toCome('Support')),
        ownPage('logs', 'Logs', toCome('Logs')),
        page('forgot-password', 'ForgotPassword', toCome('ForgotPassword')),
        page('agreement', 'Agreement', () => import('../legal/AgreementPage.vue')),
        page('privacy', 'Privacy', () => import('../legal/PrivacyPage.vue')),
      ],
    },
  ],
})

router.beforeEach(async (to) => {
  if (!withoutSetUp.includes(to.path)) {
    const patience = new Promise<boolean>((resolve) =>
      setTimeout(() => resolve(true), GUARD_PATIENCE),
    )
    if (!(await Promise.race([isOnboardingDone(), patience]))) return '/onboarding'
  }
  if (to.meta.requireAuth && !useUserStore().isLoggedIn) return '/login'
  return true
})
