/*
 * Maps addresses to pages and guards each navigation in two steps. The set-up check comes first
 * and sends an unbound terminal to the wizard; the login check follows for pages that require it.
 * Pages sit as children of one layout and are loaded when first visited, and the root address
 * redirects to the print board.
 */
import type { Component } from 'vue'
import { createRouter, createWebHashHistory, type RouteRecordRaw } from 'vue-router'
import { pause } from '../pause'
import { finishWipe } from '../reinstall/clear-this-pc'
import { useUserStore } from '../stores/user'
import { isOnboardingDone } from './set-up-check'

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

/**
 * Adds the two flags to the router's own meta type, so that the routes and the guard are checked
 * against the same names.
 */
declare module 'vue-router' {
  interface RouteMeta {
    public?: boolean
    requireAuth?: boolean
  }
}

type Loads = () => Promise<Component>

/**
 * The guard does not read public; a page built here is open to anyone because requireAuth is
 * absent.
 */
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

export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    {
      path: '/',
      name: 'Layout',
      component: () => import('./WindowLayout.vue'),
      redirect: '/print',
      children: [
        page('onboarding', 'Onboarding', () => import('../onboarding/OnboardingPage.vue')),
        page(
          'reinstall-choice',
          'ReinstallChoice',
          () => import('../reinstall/ReinstallChoicePage.vue'),
        ),
        page('print', 'Print', () => import('../print/PrintBoard.vue')),
        ownPage('settings', 'Settings', () => import('../settings/SettingsPage.vue')),
        ownPage('profile', 'Profile', () => import('../profile/ProfilePage.vue')),
        page('login', 'Login', () => import('../login/LoginPage.vue')),
        page('register', 'Register', () => import('../register/RegisterPage.vue')),
        page('support', 'Support', () => import('../support/SupportPage.vue')),
        ownPage('logs', 'Logs', () => import('../logs/LogsPage.vue')),
        page(
          'forgot-password',
          'ForgotPassword',
          () => import('../forgot-password/ForgotPasswordPage.vue'),
        ),
        page('agreement', 'Agreement', () => import('../legal/AgreementPage.vue')),
        page('privacy', 'Privacy', () => import('../legal/PrivacyPage.vue')),
      ],
    },
  ],
})

router.beforeEach(async (to) => {
  // The path carries no query, so /support?from=onboarding still matches /support. The wizard's
  // own address must stay in the list, or the redirect to it would be sent there again without
  // end.
  if (!withoutSetUp.includes(to.path)) {
    const patience = pause(GUARD_PATIENCE).then(() => true)
    if (!(await Promise.race([isOnboardingDone(), patience]))) {
      // The window's start may have found no cloud that told it so.
      await finishWipe()
      return '/onboarding'
    }
  }
  // Comes after the set-up check, so /settings on an unbound terminal leads to the wizard and not
  // to the login.
  if (to.meta.requireAuth && !useUserStore().isLoggedIn) return '/login'
  return true
})
