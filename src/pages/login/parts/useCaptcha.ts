import { ref, type Ref } from 'vue'
import { session } from '@/common/script/session'
import { userLogin, type Captcha } from '@/common/script/userLogin'

/** Loads the captcha of the sign-in form. Sets `unanswered` if there is no response. */
export function useCaptcha(unanswered: Ref<boolean>) {
  const captcha = ref<Captcha>()
  /** What the user reads in the picture and types. */
  const captchaText = ref('')
  let stopWaiting: (() => void) | undefined
  return {
    captcha,
    captchaText,
    /** Requests a captcha. Only the latest request counts: an earlier one may hang, or end while the user is typing. */
    async newCaptcha(): Promise<void> {
      stopWaiting?.()
      const replaced = new Promise<'replaced'>((resolve) => (stopWaiting = () => resolve('replaced')))
      const reply = await Promise.race([userLogin.captcha(session.trainingCredentials()), replaced])
      if (reply === 'replaced') return
      if (!reply?.data.image) {
        unanswered.value = true
        return
      }
      captcha.value = reply.data
      captchaText.value = ''
    },
  }
}
