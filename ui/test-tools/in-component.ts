import { createApp, defineComponent } from 'vue'

/** Runs a composable inside a component that is shown, as a page would. */
export function inComponent<Result>(setup: () => Result) {
  let result: Result | undefined
  const app = createApp(
    defineComponent({
      setup() {
        result = setup()
        return () => null
      },
    }),
  )
  app.mount(document.createElement('div'))
  return { result: result as Result, leave: () => app.unmount() }
}
