/* Dictionaries of the training side. Each item gets a number as its key. The first key is 1, unless `first` says
   otherwise. */
const list = (text: string, first = 1) =>
  text.split(' ').map((dictValue, i) => ({ dictKey: String(i + first), dictValue }))

export const trainingDictionaries: Record<string, { dictKey: string; dictValue: string }[]> = {
  education: list('小学 初中 高中 中专 大专 本科 硕士研究生 博士研究生'),
  sex: list('男 女', 0),
  technicalTitle: list('无 技术员 助理工程师 工程师 高级工程师 正高级工程师'),
  Major: list('地质工程 水文地质 岩土工程 测绘工程 采矿工程 安全工程 土木工程 电气工程 机械工程 其他'),
  Post: list('安全管理人员 技术负责人 班组长 特种作业人员 其他从业人员'),
  politicCountenance: list('中共党员 中共预备党员 共青团员 民主党派 群众'),
  idType: list('居民身份证 军官证 护照 港澳居民来往内地通行证 台湾居民来往大陆通行证'),
  Nation: list(
    '汉族 蒙古族 回族 藏族 维吾尔族 苗族 彝族 壮族 布依族 朝鲜族 满族 侗族 瑶族 白族 土家族 哈尼族 哈萨克族 傣族 黎族 傈僳族 ' +
      '佤族 畲族 高山族 拉祜族 水族 东乡族 纳西族 景颇族 柯尔克孜族 土族 达斡尔族 仫佬族 羌族 布朗族 撒拉族 毛南族 仡佬族 锡伯族 ' +
      '阿昌族 普米族 塔吉克族 怒族 乌孜别克族 俄罗斯族 鄂温克族 德昂族 保安族 裕固族 京族 塔塔尔族 独龙族 鄂伦春族 赫哲族 门巴族 ' +
      '珞巴族 基诺族',
  ),
}
