import { screen } from './screen'

screen('shell', {
  'the legal texts': {
    at: '/agreement',
    until: ({ page }) => page.getByRole('article').waitFor(),
  },
  'the privacy policy': {
    at: '/privacy',
    until: ({ page }) => page.getByRole('article').waitFor(),
  },
  'the operator is logged in': {
    at: '/print',
    as: 'demo',
    until: ({ page }) => page.getByText('demo', { exact: true }).waitFor(),
  },
  'the link is down': {
    at: '/print',
    main: { 'get-connection-status': { value: { connected: false, initialized: true } } },
    until: ({ page }) => page.getByRole('alert').waitFor(),
  },
})
