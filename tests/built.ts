import { build, FOR_TESTS } from '../scripts/build.mjs'

/** The tests start the built program: it must be the one in the sources. */
export default () => build(FOR_TESTS).then(() => {})
