/*
 * Pairs the terms of service, as HTML text, with their parameter key, which the type-only import
 * checks without loading frontend code.
 */
import type { TERMS_PARAMETER } from '../../src/common/training/assumedTraining'

const key: typeof TERMS_PARAMETER = 'register.serviceTerms'

const text = `
<h3>一、账户注册</h3>
<p>用户注册时应提供真实、准确的姓名、身份证件和手机号码，并完成人脸识别。一个身份证件只能注册一个账户，账户不得转借他人使用。</p>
<h3>二、培训与考试</h3>
<p>用户应本人参加培训、签到和考试。代学、代签、替考的，取消相应学时和成绩。</p>
<h3>三、个人信息</h3>
<p>平台收集的身份信息、人脸照片和签到位置仅用于培训、考试和发证管理，不向无关的第三方提供。</p>
<h3>四、账户安全</h3>
<p>用户应妥善保管密码，发现账户异常时应及时修改密码并联系平台。</p>`

export const TERMS_OF_SERVICE = { key, text }
